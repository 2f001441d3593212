/** What this computer has set for the Local Runner. It is read at each use. */
import { LOCAL_PICKER_PERMISSION_PRESETS } from '../../../core-contracts/runner/approvals/permissionPresets.ts';
import { DEFAULT_LOCAL_RUNNER_SETTINGS, LOCAL_DATA_POLICIES } from '../../../core-contracts/runner/settings.ts';
import { or, orNull, record } from '../../../shared/reading/read.ts';
import { bool, oneOf } from '../../../shared/reading/values.ts';
import type {
  LocalRunnerHostSettings,
  RunnerSettingsPatch,
} from '../../../window-contract/requests/runner/runnerHost.ts';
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
    update(patch: RunnerSettingsPatch): LocalRunnerHostSettings {
      const held = Object.entries(conversion()).filter(([, on]) => on !== null);
      store.setSettings({ ...readStored(store.getSettings())!, ...Object.fromEntries(held), ...patch });
      return settings();
    },
  };
}

export type HostSettings = ReturnType<typeof createHostSettings>;
