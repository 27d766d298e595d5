// The model of Ethernet interfaces.
#pragma once

#include <EthIntf/Autoneg.h>
#include <EthIntf/ConfigDirs.h>
#include <EthIntf/Counter.h>
#include <EthIntf/CounterDirs.h>
#include <EthIntf/DefaultConfig.h>
#include <EthIntf/EthIntfConfig.h>
#include <EthIntf/EthIntfStatus.h>
#include <EthIntf/EthPhyIntfConfig.h>
#include <EthIntf/EthPhyIntfStatus.h>
#include <EthIntf/HwStatus.h>
#include <EthIntf/LinkEnumerations.h>
#include <EthIntf/LinkModes.h>
#include <EthIntf/Numbers.h>
#include <EthIntf/PeerIntfStatus.h>
#include <EthIntf/Statistics.h>
#include <EthIntf/StatusDirs.h>
#include <EthIntf/StatusLocal.h>
