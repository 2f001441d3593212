/** What this computer has set for the Local Runner. It is read at each use. */
import { LOCAL_PICKER_PERMISSION_PRESETS } from '../../../core-contracts/runner/approvals/permissionPresets.ts';
import {
  AVAILABLE_LOCAL_DATA_POLICIES,
  DEFAULT_LOCAL_RUNNER_SETTINGS,
  LOCAL_DATA_POLICIES,
} from '../../../core-contracts/runner/settings.ts';
import { type JsonRecord, or, orNull, own, record } from '../../../shared/reading/read.ts';
import { bool, oneOf } from '../../../shared/reading/values.ts';
import type { LocalRunnerHostSettings } from '../../../window-contract/requests/runner/runnerHost.ts';
import type { LocalRunnerHostStore } from '../folders/hostStore.ts';
import { type ConversionSettings, isSwitchedOn, type RunnerBuild } from '../install/runnerSwitches.ts';

const defaults = DEFAULT_LOCAL_RUNNER_SETTINGS;
const readStored = record({
  keepAliveOnQuit: or(bool, defaults.keepAliveOnQuit),
  defaultDataPolicy: or(oneOf(LOCAL_DATA_POLICIES), defaults.defaultDataPolicy),
  // Full access is given to single folders, never to new ones.
  defaultPreset: or(oneOf(LOCAL_PICKER_PERMISSION_PRESETS), defaults.defaultPreset),
  /** Both are on unless somebody switched them off here. */
  agentDispatch: or(bool, true),
  appScript: or(bool, true),
});
const readConversion = record({ fileConvert: orNull(bool), engineManager: orNull(bool) });
const NEW_FOLDER_PRESETS = oneOf(['analysis_only', 'project_work']);
const NEW_FOLDER_POLICIES = oneOf(AVAILABLE_LOCAL_DATA_POLICIES);

export interface HostSettingsOptions {
  store: Pick<LocalRunnerHostStore, 'getSettings' | 'setSettings'>;
  env: NodeJS.ProcessEnv;
  build: RunnerBuild;
}

export function createHostSettings({ store, env, build }: HostSettingsOptions) {
  /** Null for a switch that follows the build, since nobody has set it here. */
  const conversion = (): ConversionSettings => readConversion(store.getSettings())!;

  function settings(): LocalRunnerHostSettings {
    const converts = build.isPackaged && build.hasConversionSet;
    const { fileConvert, engineManager } = conversion();
    return {
      ...readStored(store.getSettings())!,
      fileConvert: isSwitchedOn('fileConvert', env, fileConvert ?? converts),
      engineManager: isSwitchedOn('engineManager', env, engineManager ?? converts),
    };
  }

  return {
    settings,
    conversion,
    /** Takes of the patch what can be set here, and leaves the rest. */
    update(patch: JsonRecord): LocalRunnerHostSettings {
      const stored = readStored(store.getSettings())!;
      const given = <Value>(key: string, read: (value: unknown) => Value | undefined, held: Value) =>
        read(own(patch, key)) ?? held;
      const { fileConvert, engineManager } = conversion();
      const switches = {
        fileConvert: given('fileConvert', bool, fileConvert),
        engineManager: given('engineManager', bool, engineManager),
      };
      store.setSettings({
        keepAliveOnQuit: given('keepAliveOnQuit', bool, stored.keepAliveOnQuit),
        defaultDataPolicy: given('defaultDataPolicy', NEW_FOLDER_POLICIES, stored.defaultDataPolicy),
        defaultPreset: given('defaultPreset', NEW_FOLDER_PRESETS, stored.defaultPreset),
        agentDispatch: given('agentDispatch', bool, stored.agentDispatch),
        appScript: given('appScript', bool, stored.appScript),
        ...Object.fromEntries(Object.entries(switches).filter(([, on]) => on !== null)),
      });
      return settings();
    },
  };
}

export type HostSettings = ReturnType<typeof createHostSettings>;
