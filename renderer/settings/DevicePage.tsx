import { Section } from '../design/Card.tsx';
import { ListIcon, TerminalIcon } from '../design/icons.tsx';
import { Rows } from '../design/Rows.tsx';
import { AppsRow } from '../desktop-control/AppsRow.tsx';
import { Answered } from '../page/Answered.tsx';
import { hasRunner } from '../page/hasRunner.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { DocumentsRow } from '../runner/DocumentsRow.tsx';
import { FoldersRow } from '../runner/folders/FoldersRow.tsx';
import { useRunnerStatus } from '../runner/folders/useRunnerStatus.ts';
import { LocalModelRow } from '../runner/LocalModelRow.tsx';
import { RemoteSection } from '../runner/RemoteSection.tsx';
import { RunnerRow } from '../runner/RunnerRow.tsx';
import { FileSwitch, HostSwitch, useFileSetting } from '../runner/RunnerSwitch.tsx';
import { switchWords } from '../runner/switchWords.ts';
import { ThisComputer } from '../runner/ThisComputer.tsx';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { deviceWords } from './deviceWords.ts';
import { IdentityRow } from './IdentityRow.tsx';

const { localRunner } = api;

/** This computer: what may be done here, by whom, and what lies behind it. */
export function DevicePage() {
  const t = useWords(deviceWords);
  const s = useWords(switchWords);
  const info = useAnswer(() => api.system.getInfo());
  const runner = useRunnerStatus();
  const startedAt = runner.answer?.startedAt ?? null;
  const settings = useAnswer(() => localRunner.getSettings());
  const network = useFileSetting(
    () => localRunner.getNetworkSettings(),
    ({ defaultOutbound: on, active }) => ({ on, active }),
    startedAt,
  );
  return (
    <>
      <ThisComputer name={info.answer?.hostname ?? t.thisDevice} runner={runner} />
      {settings.refusal && <Answered of={settings}>{() => null}</Answered>}
      <Section title={t.mayDo}>
        <Rows isWhole>
          {hasRunner && <FoldersRow />}
          <AppsRow />
          {/* Other systems have no such scripts. */}
          {api.platform === 'darwin' && (
            <HostSwitch
              icon={ListIcon}
              name="appScript"
              of={settings}
              label={s.scripts}
              about={s.scriptsAbout}
              startedAt={startedAt}
            />
          )}
          {hasRunner && (
            <>
              <FileSwitch
                icon={TerminalIcon}
                label={s.network}
                about={s.networkAbout}
                of={network}
                write={on => localRunner.setNetworkDefaultOutbound(on)}
                startedAt={startedAt}
              />
              <DocumentsRow settings={settings} startedAt={startedAt} />
            </>
          )}
        </Rows>
      </Section>
      <RemoteSection />
      <Section title={t.behind}>
        <Rows isWhole>
          {hasRunner && (
            <>
              <RunnerRow status={runner.answer} settings={settings} />
              <LocalModelRow />
            </>
          )}
          <IdentityRow />
        </Rows>
      </Section>
    </>
  );
}
