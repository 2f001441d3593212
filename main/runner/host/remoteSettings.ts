/** What may be done to this computer through Core. Core keeps the switches; only this computer changes them. */
import {
  buildRunnerNodeSettingsUpdate,
  parseRunnerNodeSettingsResponse,
  type RunnerNodeSettings,
} from '../../../core-adapter/projects/localWorkspaceBinding.ts';
import { LOCAL_RUNNER_CONTROL_ROUTES } from '../../../core-contracts/runner/controlRoutes.ts';
import { createListeners } from '../../../shared/listeners.ts';
import type { Log } from '../../../shared/log.ts';
import { readOrLost } from '../../shared/platform/lostAnswers.ts';
import { hostError } from '../connection/hostError.ts';
import { call } from '../connection/operation.ts';
import type { ControlRequest } from '../relay/controlRequest.ts';

export interface RemoteSettingsOptions {
  control: ControlRequest;
  /** Names the signed-in account; null while nobody is. */
  ownerKey(): string | null;
  /** The switch decides whether the Runner holds Core's key for approvals from elsewhere. Not given, Core is asked for it. */
  syncRemoteApprovalKey(allowed?: boolean): unknown;
  log: Pick<Log, 'warn'>;
}

export function createRemoteSettings({ control, ownerKey, syncRemoteApprovalKey, log }: RemoteSettingsOptions) {
  const path = LOCAL_RUNNER_CONTROL_ROUTES.settings.path();
  const switched = createListeners<[allowed: boolean | undefined]>(error =>
    log.warn('A listener to the switch for remote control failed.', error),
  );
  const saved = createListeners(error => log.warn('A listener to the remote settings failed.', error));
  const fallback = 'remote_settings_failed';

  /** The switches are the account's: what an earlier one had allowed lets nobody into the next one's computer. */
  async function ask(...request: Parameters<ControlRequest>) {
    const whose = ownerKey();
    const answer = await control(...request);
    if (ownerKey() !== whose) throw hostError('account_changed');
    return answer;
  }

  return {
    /** Hears Core's word after each read and change; undefined when Core has none. */
    onRemoteControlSwitch: switched.add,
    /** Called when they may have been changed on this computer. */
    onRemoteSettingsSaved: saved.add,
    getRemoteSettings: () =>
      call(async () => {
        const settings = parseRunnerNodeSettingsResponse(await ask('GET', path));
        switched.tell(settings.allowRemoteControl);
        return settings;
      }, fallback),
    setRemoteSettings: (patch: unknown) =>
      call(async () => {
        const update = buildRunnerNodeSettingsUpdate(patch);
        const isSwitch = update.allowRemoteControl !== undefined;
        let settings: RunnerNodeSettings;
        try {
          const answer = await ask('PUT', path, update);
          settings = readOrLost(() => parseRunnerNodeSettingsResponse(answer));
        } catch (error) {
          // Core may have changed them all the same.
          if (isSwitch) void syncRemoteApprovalKey();
          throw error;
        } finally {
          saved.tell();
        }
        if (isSwitch) void syncRemoteApprovalKey(settings.allowRemoteControl === true);
        switched.tell(settings.allowRemoteControl);
        return settings;
      }, fallback),
  };
}
