/** Joins this computer's device-control grant to the hub: only this process signs its changes, the window names a choice. */
import { isRecord, own } from '../../shared/reading/read.ts';
import type {
  ControlGrantChange,
  ControlGrantStatus,
  ControlGrantUpdate,
} from '../../window-contract/requests/desktopControl.ts';
import type { GrantReason } from './desktopDevice.ts';
import type { DevicePollOutcome } from './polling/devicePollOutcome.ts';

export interface ControlGrantClient {
  current(): ControlGrantStatus;
  read(): Promise<ControlGrantStatus>;
  update(change: ControlGrantChange): Promise<ControlGrantUpdate>;
  dismissPrompt(): ControlGrantStatus;
}

/** Decides when the grant is read. */
export interface ControlGrantRefresh {
  authReady(reason: GrantReason | 'start'): unknown;
  /** Core that answers again may have another grant. */
  pollOutcome(kind: DevicePollOutcome['kind']): void;
  nodeStatus(lifecycle: string): void;
  sessionEnded(): void;
  stop(): void;
}

const UNKNOWN: ControlGrantStatus = Object.freeze({ feature: 'unknown', grant: null, promptDue: false });

/** What the window may do with the grant; without a client it learns that nothing is known. */
export const desktopControlGrantIpc = (client: () => ControlGrantClient | null) => ({
  async status(refresh?: unknown): Promise<ControlGrantStatus> {
    const grant = client();
    if (!grant) return UNKNOWN;
    const current = grant.current();
    return refresh === true || current.feature === 'unknown' ? grant.read() : current;
  },
  async update(input: unknown): Promise<ControlGrantUpdate> {
    const grant = client();
    if (!grant) return { ok: false, code: 'desktop_control_grant_unavailable', ...UNKNOWN };
    const fields = isRecord(input) ? input : {};
    const [state, sensitiveStepsAsk] = [own(fields, 'state'), own(fields, 'sensitiveStepsAsk')];
    return grant.update({
      ...((state === 'granted' || state === 'revoked') && { state }),
      ...(typeof sensitiveStepsAsk === 'boolean' && { sensitiveStepsAsk }),
    });
  },
  dismiss: (): ControlGrantStatus => client()?.dismissPrompt() ?? UNKNOWN,
});

export interface ControlGrantOptions<Client extends ControlGrantClient, Refresh extends ControlGrantRefresh> {
  getUserToken(): string;
  getDeviceToken(): string;
  signedCoreRequest(method: string, path: string, body?: unknown): Promise<unknown>;
  createClient(of: {
    request(method: string, path: string, body?: unknown): Promise<unknown>;
    signedIn(): boolean;
    onChange(status: ControlGrantStatus): void;
  }): Client;
  createRefresh(of: { client: Client; signedIn(): boolean }): Refresh;
  tellWindow(status: ControlGrantStatus): void;
  onAuthReady(listener: (reason: GrantReason) => void): () => void;
  onPolled(listener: (outcome: DevicePollOutcome) => void): () => void;
  onSessionEnded(listener: () => void): () => void;
  onLocalRunnerStatus(listener: (lifecycle: string) => void): () => void;
}

export function installDesktopControlGrant<Client extends ControlGrantClient, Refresh extends ControlGrantRefresh>(
  options: ControlGrantOptions<Client, Refresh>,
) {
  const signedIn = () => options.getUserToken() !== '' && options.getDeviceToken() !== '';
  const client = options.createClient({
    request: (method, path, body) => options.signedCoreRequest(method, path, body),
    signedIn,
    onChange: options.tellWindow,
  });
  const refresh = options.createRefresh({ client, signedIn });
  const ends = [
    options.onAuthReady(reason => void refresh.authReady(reason)),
    options.onPolled(({ kind }) => refresh.pollOutcome(kind)),
    options.onSessionEnded(() => refresh.sessionEnded()),
    options.onLocalRunnerStatus(lifecycle => refresh.nodeStatus(lifecycle)),
    () => refresh.stop(),
  ];
  return {
    client,
    refresh,
    stop() {
      for (const end of ends.splice(0)) end();
    },
  };
}
