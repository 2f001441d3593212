import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { Notice } from '../design/Notice.tsx';
import { CopyButton } from '../markdown/CopyButton.tsx';
import { Answered, Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { DocumentsCard } from '../runner/DocumentsCard.tsx';
import { LocalModelCard } from '../runner/LocalModelCard.tsx';
import { RemoteCard } from '../runner/RemoteCard.tsx';
import { RunnerCard } from '../runner/RunnerCard.tsx';
import { RunnerSwitches } from '../runner/RunnerSwitches.tsx';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { deviceWords } from './deviceWords.ts';
import './DevicePage.css';

export function DevicePage() {
  const t = useWords(deviceWords);
  const info = useAnswer(() => api.system.getInfo());
  const identity = useAnswer(() => api.identity.get());
  return (
    <>
      <Card title={t.thisDevice} about={t.about}>
        <Answered of={identity}>
          {({ deviceId }) => (
            <>
              <CardRow label={t.name}>
                <span className="DevicePage-name">{info.answer?.hostname}</span>
              </CardRow>
              <CardRow label={t.identity} about={<code className="DevicePage-id">{deviceId}</code>}>
                <CopyButton text={() => deviceId} label={t.copyIdentity} />
              </CardRow>
            </>
          )}
        </Answered>
      </Card>
      <RunnerCard />
      <RunnerSwitches />
      <DocumentsCard />
      <RemoteCard />
      <LocalModelCard />
      <IdentityFile onImported={identity.again} />
    </>
  );
}

/** The key of this computer in a file: to keep it, and to take it over on another one. */
function IdentityFile({ onImported }: { onImported(): void }) {
  const t = useWords(deviceWords);
  const saving = useAction(() => api.identity.export());
  const taking = useAction(() => api.identity.import());
  async function take() {
    const choice = { message: t.importQuestion, detail: t.importDetail, confirmLabel: t.importVerb, destructive: true };
    if ((await api.dialog.confirmChoice(choice)) && (await taking.run())) onImported();
  }
  // Without an error the person closed the system's box, and nothing happened.
  const failed = (refusal: typeof saving.refusal) => (refusal?.error ? refusal : null);
  return (
    <Card title={t.identityFile}>
      <CardRow label={t.export} about={t.exportAbout}>
        <Button busy={saving.isBusy} onClick={() => void saving.run()}>
          {t.exportVerb}
        </Button>
      </CardRow>
      {saving.answer && !saving.refusal && <Notice kind="good">{t.exported(saving.answer.path ?? '')}</Notice>}
      <Refused refusal={failed(saving.refusal)}>{t.notExported}</Refused>
      <CardRow label={t.import} about={t.importAbout}>
        <Button busy={taking.isBusy} onClick={() => void take()}>
          {t.importVerb}…
        </Button>
      </CardRow>
      {taking.answer && !taking.refusal && <Notice kind="good">{t.imported}</Notice>}
      <Refused refusal={failed(taking.refusal)}>{t.notImported}</Refused>
    </Card>
  );
}
