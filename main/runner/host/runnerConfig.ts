/** The person's switches in the Runner's own settings. They count from its next start, which nobody causes here. */
import {
  parseDocumentsConverterStatus,
  RUNNER_CONVERTER_STATUS_FEATURE,
  RUNNER_CONVERTER_STATUS_METHOD,
} from '../../../core-contracts/runner/converterStatus.ts';
import { validateLocalModelConfig } from '../../../core-contracts/runner/runs/localModel.ts';
import {
  RUNNER_MCP_LOCAL_CHANNEL_FEATURE,
  RUNNER_NETWORK_DEFAULT_FEATURE,
} from '../../../core-contracts/runner/settings.ts';
import type { Log } from '../../../shared/log.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { ConverterReport } from '../../../window-contract/requests/runner/runnerHost.ts';
import { codeOfFailure, hostError } from '../connection/hostError.ts';
import { call } from '../connection/operation.ts';
import { hasFeature, type RunnerLink } from '../connection/runnerLink.ts';
import {
  readDocumentOcrSetting,
  readLocalModel,
  readMcpLocalChannel,
  readNetworkDefaultOutbound,
  withDocumentOcrEnabled,
  withLocalModel,
  withMcpLocalChannel,
  withNetworkDefaultOutbound,
} from '../install/configEdits.ts';
import { defaultRunnerConfigFile, type RunnerConfigFile } from '../install/configFile.ts';
import { type RunnerMediaSettings, withRunnerMediaConfig } from '../install/spawnConfig.ts';

export interface RunnerConfigOptions {
  link: Pick<RunnerLink, 'current'>;
  /** The Runner's folder, where its settings lie. */
  dataDir: string;
  /** Whether one runs that has read the settings as they were. */
  isUp(): boolean;
  converterTimeoutMs: number;
  media(): RunnerMediaSettings;
  file?: RunnerConfigFile;
  log: Pick<Log, 'warn'>;
}

const UNREADABLE = 'runner_config_unreadable';
const NOT_WRITTEN = 'runner_config_write_failed';

export function createRunnerConfig(options: RunnerConfigOptions) {
  const { link, dataDir, isUp, file = defaultRunnerConfigFile(), log } = options;
  const read = () => file.read(dataDir);
  const isActive = (feature: string) => link.current()?.hello.capabilities.includes(feature) === true;

  /** Reads, changes and writes without a pause, so that no change is lost. */
  function edit<Value extends object>(
    change: (config: JsonRecord | null) => JsonRecord,
    view: (next: JsonRecord) => Value,
  ) {
    return call(() => {
      const next = change(read());
      file.write(dataDir, next);
      return { ...view(next), restartRequired: isUp() };
    }, NOT_WRITTEN);
  }

  /** Never says that a check passed without the Runner's word. */
  async function converterStatus(refresh: boolean): Promise<ConverterReport> {
    const connection = link.current();
    if (!connection || !hasFeature(connection, RUNNER_CONVERTER_STATUS_FEATURE)) return { source: 'not_reported' };
    try {
      const params = refresh ? { refresh } : {};
      const timeoutMs = options.converterTimeoutMs;
      const answer = await connection.rpc.request(RUNNER_CONVERTER_STATUS_METHOD, params, { timeoutMs });
      const view = parseDocumentsConverterStatus(answer);
      return view ? { source: 'runner', view } : { source: 'not_reported' };
    } catch {
      return { source: 'not_reported' };
    }
  }

  return {
    getDocumentSettings: ({ refresh = false }: { refresh?: boolean } = {}) =>
      call(async () => {
        const ocr = readDocumentOcrSetting(read());
        return { ocr, converter: await converterStatus(refresh) };
      }, UNREADABLE),
    setDocumentOcr: (enabled: unknown) =>
      edit(
        config => withDocumentOcrEnabled(config, enabled),
        next => ({ ocr: readDocumentOcrSetting(next) }),
      ),
    getNetworkSettings: () =>
      call(
        () => ({
          defaultOutbound: readNetworkDefaultOutbound(read()),
          active: isActive(RUNNER_NETWORK_DEFAULT_FEATURE),
        }),
        UNREADABLE,
      ),
    setNetworkDefaultOutbound: (enabled: unknown) =>
      edit(
        config => withNetworkDefaultOutbound(config, enabled),
        next => ({ defaultOutbound: readNetworkDefaultOutbound(next) }),
      ),
    getMcpChannelSettings: () =>
      call(
        () => ({ localChannel: readMcpLocalChannel(read()), active: isActive(RUNNER_MCP_LOCAL_CHANNEL_FEATURE) }),
        UNREADABLE,
      ),
    setMcpLocalChannel: (enabled: unknown) =>
      edit(
        config => withMcpLocalChannel(config, enabled),
        next => ({ localChannel: readMcpLocalChannel(next) }),
      ),
    getLocalModel: () => call(() => readLocalModel(read()), UNREADABLE),
    /** Null takes it away. */
    setLocalModel: (input: unknown) =>
      edit(
        config => {
          if (input === null) return withLocalModel(config, null);
          const checked = validateLocalModelConfig(input);
          if (!checked.ok) throw hostError(checked.code);
          return withLocalModel(config, checked.value);
        },
        next => ({ config: readLocalModel(next) }),
      ),
    /** Right before a start. A file that can't be used stays as it is, and the Runner then tells what it lacks. */
    applyRunnerMediaConfig(): void {
      try {
        const { next, changed } = withRunnerMediaConfig(read(), options.media());
        if (changed) file.write(dataDir, next);
      } catch (error) {
        const code = codeOfFailure(error, UNREADABLE);
        log.warn(`Runner media settings not applied (${code}); the Runner keeps its current media settings.`);
      }
    },
  };
}

export type RunnerConfig = ReturnType<typeof createRunnerConfig>;
