import { type ConverterStatus, RUNNER_CONVERTER_CHECKS } from '../../core-contracts/runner/converterStatus.ts';
import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { Answered } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { operationAnswer } from '../page/operation.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api, isRefusal } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { checkStateWords, checkWords, documentsWords } from './documentsWords.ts';
import { useRunnerStatus } from './folders/useRunnerStatus.ts';
import { FileSwitch, HostSwitch, isOnIn, useNextStart } from './RunnerSwitch.tsx';

const { localRunner } = api;

/** How documents are read and converted on this computer. */
export function DocumentsCard() {
  const t = useWords(documentsWords);
  const settings = useAnswer(() => localRunner.getSettings());
  const { notice, changed } = useNextStart();
  return (
    <Card title={t.title}>
      <FileSwitch
        label={t.ocr}
        about={t.ocrAbout}
        read={() => isOnIn(localRunner.getDocumentSettings(), ({ ocr }) => ({ on: ocr.enabled }))}
        write={on => localRunner.setDocumentOcr(on)}
        onChanged={changed}
      />
      <Answered of={settings} lines={2}>
        {of => (
          <>
            <HostSwitch name="fileConvert" of={of} label={t.convert} about={t.convertAbout} onChanged={changed} />
            <HostSwitch name="engineManager" of={of} label={t.engines} about={t.enginesAbout} onChanged={changed} />
          </>
        )}
      </Answered>
      {notice}
      <Converter />
    </Card>
  );
}

const converterOf = async (refresh: boolean) => {
  const answer = await operationAnswer(localRunner.getDocumentSettings({ refresh }));
  return isRefusal(answer) ? answer : answer.converter;
};

/** Whether documents can be converted here, as the Runner found out; nothing where it says nothing. */
function Converter() {
  const t = useWords(documentsWords);
  const lifecycle = useRunnerStatus().answer?.lifecycle ?? null;
  const { answer } = useAnswer(() => converterOf(false), lifecycle);
  const looking = useAction(() => converterOf(true));
  const report = looking.answer ?? answer;
  if (report?.source !== 'runner') return null;
  const { available, installed, version } = report.view;
  const state = available ? t.ready(version ?? '') : installed ? t.notReady : t.notInstalled;
  return (
    <CardRow
      label={t.converter}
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
    </CardRow>
  );
}

function Checks({ of: { checks, reason } }: { of: ConverterStatus }) {
  const names = useWords(checkWords);
  const states = useWords(checkStateWords);
  return (
    <>
      {RUNNER_CONVERTER_CHECKS.map(check => (
        <div key={check}>{`${names[check]} · ${states[checks[check]]}`}</div>
      ))}
      {reason && <code>{reason}</code>}
    </>
  );
}
