/** What the parts of the device node share: how they reach the rest of the application, and how things stand. */
import type { Fetch } from '../../core-adapter/core-access/clientContractFetch.ts';
import type { coreRequestMeter } from '../../core-adapter/core-access/coreRequestMeter.ts';
import type { CoreUserCooldown } from '../../core-adapter/core-access/coreUserCooldown.ts';
import type { ProductContext } from '../../core-adapter/core-access/productContext.ts';
import type { Clock } from '../../shared/clock.ts';
import type { Deadline } from '../../shared/deadline.ts';
import type { Log } from '../../shared/log.ts';
import type { DeviceIdentity } from './keys/deviceIdentityCore.ts';

/** All of it is read at the moment of use: accounts, tokens and the identity change while requests run. */
export interface DeviceNodeOptions {
  coreBaseUrl: string;
  getIdentity(): DeviceIdentity;
  /** Empty when signed out. */
  getUserToken(): string;
  /** Empty while this desktop is not registered. */
  getDeviceToken(): string;
  /** The empty text clears it. */
  setDeviceToken(token: string): void;
  /** The signed-in session as Core describes it; null while that is not known. */
  currentContextBinding(): ProductContext | null;
  /** When the hub's own heartbeat last reached Core; 0 for never. */
  lastDeviceHeartbeatAt(): number;
  noteDeviceHeartbeat(): void;
  log: Pick<Log, 'info' | 'warn'>;
  clock?: Clock;
  fetch?: Fetch;
  meter?: Pick<typeof coreRequestMeter, 'note'>;
  cooldown?: Pick<CoreUserCooldown, 'trip' | 'remainingMs'>;
}

export interface DeviceNodeState {
  /** The code of the last failed registration, or of the credential that Core rejected. */
  registrationError: string | null;
  /** Set from the rejection of a credential until the next registration. */
  credentialInvalidatedCode: string | null;
  registrationFailures: number;
  /** No registration before it; null for at once. */
  nextRegistrationAt: Deadline | null;
  /** 0 for never, or not since the credential was rejected. */
  lastPollOkAt: number;
  /** A poll is under way. */
  inFlight: boolean;
  /** Of the poll's own heartbeat, sent or tried. */
  lastHeartbeatAt: number;
  lastHeartbeatError: string | null;
}

export const newDeviceNodeState = (): DeviceNodeState => ({
  registrationError: null,
  credentialInvalidatedCode: null,
  registrationFailures: 0,
  nextRegistrationAt: null,
  lastPollOkAt: 0,
  inFlight: false,
  lastHeartbeatAt: 0,
  lastHeartbeatError: null,
});
