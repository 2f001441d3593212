import type { LocalRunnerStatus } from '../../window-contract/requests/runner/runnerHost.ts';
import { PowerIcon } from '../design/icons.tsx';
import { OpeningRow, Row, Rows } from '../design/Rows.tsx';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { FileSwitch, type HeldSettings, HostSwitch, useFileSetting } from './RunnerSwitch.tsx';
import { isUp } from './readiness.ts';
import { abilityWords, lifecycleWords, runnerWords } from './runnerWords.ts';
import { switchWords } from './switchWords.ts';

const { localRunner } = api;

export interface RunnerRowProps {
  /** Null until it is known. */
  status: LocalRunnerStatus | null;
  settings: HeldSettings;
}

/** The Local Runner itself: how it is, and how it works. */
export function RunnerRow({ status, settings }: RunnerRowProps) {
  const t = useWords(runnerWords);
  const s = useWords(switchWords);
  const lifecycles = useWords(lifecycleWords);
  const startedAt = status?.startedAt ?? null;
  const mcp = useFileSetting(
    () => localRunner.getMcpChannelSettings(),
    ({ localChannel: on, active }) => ({ on, active }),
    startedAt,
  );
  const about = status && [
    status.runnerVersion && t.version(status.runnerVersion),
    isUp(status) && !status.device.isUntried && (status.device.online ? t.connected : t.notConnected),
  ];
  return (
    <OpeningRow
      icon={PowerIcon}
      title={t.runner}
      about={about?.filter(Boolean).join(' · ') || t.about}
      end={status && lifecycles[status.lifecycle]}
    >
      <Rows isWhole>
        {status && isUp(status) && <Abilities of={status} />}
        <HostSwitch name="agentDispatch" of={settings} label={s.dispatch} about={s.dispatchAbout} />
        <HostSwitch name="keepAliveOnQuit" of={settings} label={s.keepAlive} about={s.keepAliveAbout} />
        <FileSwitch
          label={s.mcp}
          about={s.mcpAbout}
          of={mcp}
          write={on => localRunner.setMcpLocalChannel(on)}
          startedAt={startedAt}
        />
      </Rows>
    </OpeningRow>
  );
}

/** How far it gets, now that it runs. */
function Abilities({ of: { device, sandbox } }: { of: LocalRunnerStatus }) {
  const t = useWords(abilityWords);
  // That says no more than the words do.
  const cause = device.reason && device.reason !== 'device_offline' ? `(${device.reason})` : '';
  const isolation = sandbox?.strongIsolation ? t.strong : sandbox?.available ? t.on : t.off;
  return (
    <>
      {!device.isUntried && (
        <Row title={t.cloud} about={device.online ? t.connected : [t.notConnected, cause].join(' ')} />
      )}
      <Row title={t.isolation} about={sandbox ? isolation : t.notReported} />
    </>
  );
}
