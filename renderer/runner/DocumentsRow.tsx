import { type ConverterStatus, RUNNER_CONVERTER_CHECKS } from '../../core-contracts/runner/converterStatus.ts';
import { Button } from '../design/Button.tsx';
import { FileIcon } from '../design/icons.tsx';
import { OpeningRow, Row, Rows } from '../design/Rows.tsx';
import { useAction } from '../page/answers.ts';
import { operationAnswer } from '../page/operation.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api, isRefusal } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { checkStateWords, checkWords, documentsWords } from './documentsWords.ts';
import { FileSwitch, type HeldSettings, HostSwitch, useFileSetting } from './RunnerSwitch.tsx';

const { localRunner } = api;

export interface DocumentsRowProps {
  settings: HeldSettings;
  startedAt: number | null;
}

/** How documents are read and converted on this computer. */
export function DocumentsRow({ settings, startedAt }: DocumentsRowProps) {
  const t = useWords(documentsWords);
  const scans = useFileSetting(
    () => localRunner.getDocumentSettings(),
    ({ ocr }) => ({ on: ocr.enabled }),
    startedAt,
  );
  const known = scans.answer && settings.answer && [scans.answer.on, settings.answer.fileConvert];
  const state = known && (known.every(Boolean) ? t.on : known.some(Boolean) ? t.partly : t.off);
  return (
    <OpeningRow icon={FileIcon} title={t.title} about={t.about} end={state}>
      <Rows isWhole>
        <FileSwitch
          label={t.ocr}
          about={t.ocrAbout}
          of={scans}
          write={on => localRunner.setDocumentOcr(on)}
          startedAt={startedAt}
        />
        <HostSwitch name="fileConvert" of={settings} label={t.convert} about={t.convertAbout} startedAt={startedAt} />
        <HostSwitch name="engineManager" of={settings} label={t.engines} about={t.enginesAbout} startedAt={startedAt} />
        <Converter startedAt={startedAt} />
      </Rows>
    </OpeningRow>
  );
}

const converterOf = async (refresh: boolean) => {
  const answer = await operationAnswer(localRunner.getDocumentSettings({ refresh }));
  return isRefusal(answer) ? answer : answer.converter;
};

/** Whether documents can be converted here, as the Runner found out; nothing where it says nothing. */
function Converter({ startedAt }: { startedAt: number | null }) {
  const t = useWords(documentsWords);
  const { answer } = useAnswer(() => converterOf(false), startedAt);
  const looking = useAction(() => converterOf(true));
  const report = looking.answer ?? answer;
  if (report?.source !== 'runner') return null;
  const { available, installed, version } = report.view;
  const state = available ? t.ready(version ?? '') : installed ? t.notReady : t.notInstalled;
  return (
    <Row
      title={t.converter}
      about={
        <>
          {state}
          {installed && <Checks of={report.view} />}
        </>
      }
    >
      <Button size="small" busy={looking.isBusy} onClick={() => void looking.run()}>
        {t.checkAgain}
      </Button>
    </Row>
  );
}

function Checks({ of: { checks, reason } }: { of: ConverterStatus }) {
  const names = useWords(checkWords);
  const states = useWords(checkStateWords);
  return (
    <>
      {RUNNER_CONVERTER_CHECKS.map(check => (
        <span className="Row-about" key={check}>{`${names[check]} · ${states[checks[check]]}`}</span>
      ))}
      {reason && <code>{reason}</code>}
    </>
  );
}
