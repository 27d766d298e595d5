// The model of Ethernet interfaces.
#pragma once

#include <EthIntf/Autoneg.h>
#include <EthIntf/Config.h>
#include <EthIntf/ConfigDirs.h>
#include <EthIntf/Counter.h>
#include <EthIntf/CounterDirs.h>
#include <EthIntf/DefaultConfig.h>
#include <EthIntf/HwStatus.h>
#include <EthIntf/LinkEnumerations.h>
#include <EthIntf/LinkModes.h>
#include <EthIntf/Numbers.h>
#include <EthIntf/PeerStatus.h>
#include <EthIntf/Statistics.h>
#include <EthIntf/Status.h>
#include <EthIntf/StatusDirs.h>
#include <EthIntf/StatusLocal.h>
