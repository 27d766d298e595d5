// The states and modes of an Ethernet link.
#pragma once

#include <EthIntfSpeedDuplex.h>

void kivInitEthIntf();

namespace Interface {

// Forced modes fix speed and duplex; with the others the port chooses.
enum EthLinkMode : U32 {
   linkModeUnknown,
   linkModeAutoneg,
   linkModeAuto40GbpsFull,
   linkModeForced10MbpsHalf,
   linkModeForced10MbpsFull,
   linkModeForced100MbpsHalf,
   linkModeForced100MbpsFull,
   linkModeForced1GbpsHalf,
   linkModeForced1GbpsFull,
   linkModeForced10GbpsFull,
   linkModeForced25GbpsFull,
   linkModeForced40GbpsFull,
   linkModeForced50GbpsFull,
   linkModeForced100GbpsFull,
   linkMode10MbpsFull,
   linkMode100MbpsFull
};
KIV_ENUMERATION( EthLinkMode, kivInitEthIntf );

// Where a frame carries its timestamp.
enum EthTimestampMode : U32 {
   timestampModeDisabled,
   timestampModeBeforeFcs,
   timestampModeReplaceFcs
};
KIV_ENUMERATION( EthTimestampMode, kivInitEthIntf );

// Pause flow control of one direction: as configured, as it is, and what is possible.
enum EthFlowControlConfig : U32 {
   flowControlConfigUnknown,
   flowControlConfigOn,
   flowControlConfigOff,
   flowControlConfigDesired
};
KIV_ENUMERATION( EthFlowControlConfig, kivInitEthIntf );

enum EthFlowControlStatus : U32 {
   flowControlStatusUnknown,
   flowControlStatusOn,
   flowControlStatusOff,
   flowControlStatusDisagree
};
KIV_ENUMERATION( EthFlowControlStatus, kivInitEthIntf );

enum EthFlowControlCapability : U32 {
   flowControlUnknown,
   flowControlCapable,
   flowControlNotCapable
};
KIV_ENUMERATION( EthFlowControlCapability, kivInitEthIntf );

// Forward error correction.
enum EthFecEncoding : U32 {
   fecEncodingUnknown,
   fecEncodingDisabled,
   fecEncodingReedSolomon,
   fecEncodingFireCode
};
KIV_ENUMERATION( EthFecEncoding, kivInitEthIntf );

enum EthFecBypassMode : U32 { fecBypassDisabled, fecBypassCorrection, fecBypassIndication };
KIV_ENUMERATION( EthFecBypassMode, kivInitEthIntf );

// Whether auto-negotiation runs, its state, and its clause.
enum Autonegotiating : U32 { autoNegUnknown, autoNegOff, autoNegOn };
KIV_ENUMERATION( Autonegotiating, kivInitEthIntf );

enum AutonegState : U32 {
   anegStateUnknown,
   anegStateOff,
   anegStateNegotiating,
   anegStateSuccessful,
   anegStateFailed
};
KIV_ENUMERATION( AutonegState, kivInitEthIntf );

enum AutonegMode : U32 {
   anegModeUnknown,
   anegModeClause28,
   anegModeClause37,
   anegModeClause73,
   anegModeSgmii
};
KIV_ENUMERATION( AutonegMode, kivInitEthIntf );

// The pause ability that one end advertises.
enum AutonegPause : U32 {
   pauseUnknown,
   pauseDisabled,
   pauseSymmetric,
   pauseTxOnly,
   pauseRxOrSymmetric
};
KIV_ENUMERATION( AutonegPause, kivInitEthIntf );

enum UnidirectionalLinkMode : U32 {
   uniLinkModeDisabled,
   uniLinkModeSendOnly,
   uniLinkModeReceiveOnly,
   uniLinkModeSendReceive
};
KIV_ENUMERATION( UnidirectionalLinkMode, kivInitEthIntf );

enum LoopbackMode : U32 { loopbackNone, loopbackMac, loopbackPhy, loopbackPhyRemote };
KIV_ENUMERATION( LoopbackMode, kivInitEthIntf );

enum LinkStatus : U32 { linkUnknown, linkDown, linkUp };
KIV_ENUMERATION( LinkStatus, kivInitEthIntf );

enum XcvrPresence : U32 { xcvrPresenceUnknown, xcvrNotApplicable, xcvrNotPresent, xcvrPresent };
KIV_ENUMERATION( XcvrPresence, kivInitEthIntf );

enum LocalFaultStatus : U32 { localFaultUnknown, localFaultDetected, localFaultNotDetected };
KIV_ENUMERATION( LocalFaultStatus, kivInitEthIntf );

enum TxFaultStatus : U32 { txFaultUnknown, txFaultDetected, txFaultNotDetected };
KIV_ENUMERATION( TxFaultStatus, kivInitEthIntf );

enum PhySignalStatus : U32 {
   phySignalStatusUnknown,
   phySignalStatusNotReady,
   phySignalStatusReady
};
KIV_ENUMERATION( PhySignalStatus, kivInitEthIntf );

// The directions for which a port can log congestion drops.
enum CongestionDropsLogDirection : U32 { directionTxOnly, directionTxAndRx, directionNone };
KIV_ENUMERATION( CongestionDropsLogDirection, kivInitEthIntf );

enum XcvrType : U32 { qsfp };
KIV_ENUMERATION( XcvrType, kivInitEthIntf );

// How a QSFP transceiver runs: as four ports of 10 Gbit/s or as one of 40.
enum XcvrMode : U32 { xge4, xlge };
KIV_ENUMERATION( XcvrMode, kivInitEthIntf );

} // namespace Interface
