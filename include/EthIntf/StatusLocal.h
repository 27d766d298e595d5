// The network namespace of an Ethernet interface, and of a physical port. They are two types, so
// that each has its own directory.
#pragma once

#include <EthIntf/LinkEnumerations.h>
#include <interface/IntfStatus.h>

namespace Interface {

class EthIntfStatusLocal : public Kiv::EntityType< EthIntfStatusLocal, IntfStatusLocal > {
public:
   explicit EthIntfStatusLocal( Ostel::IntfId intfId ) : EntityType( intfId ) {}

   static Kiv::TypeInfo const typeInfo;
};

class EthPhyIntfStatusLocal : public Kiv::EntityType< EthPhyIntfStatusLocal, EthIntfStatusLocal > {
public:
   explicit EthPhyIntfStatusLocal( Ostel::IntfId intfId ) : EntityType( intfId ) {}

   static Kiv::TypeInfo const typeInfo;
};

} // namespace Interface
