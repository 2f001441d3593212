import { Button } from '../design/Button.tsx';
import { LockIcon } from '../design/icons.tsx';
import { Notice } from '../design/Notice.tsx';
import { OpeningRow, Row, Rows } from '../design/Rows.tsx';
import { CopyButton } from '../markdown/CopyButton.tsx';
import { Answered, Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { deviceWords } from './deviceWords.ts';
import './DevicePage.css';

/** The key of this computer: to keep it in a file, and to take it over on another one. */
export function IdentityRow() {
  const t = useWords(deviceWords);
  const identity = useAnswer(() => api.identity.get());
  const saving = useAction(() => api.identity.export());
  const taking = useAction(() => api.identity.import());
  async function take() {
    const choice = { message: t.importQuestion, detail: t.importDetail, confirmLabel: t.importVerb, destructive: true };
    if ((await api.dialog.confirmChoice(choice)) && (await taking.run())) identity.again();
  }
  // Without an error the person closed the system's box, and nothing happened.
  const failed = (refusal: typeof saving.refusal) => (refusal?.error ? refusal : null);
  return (
    <OpeningRow icon={LockIcon} title={t.identity} about={t.identityAbout}>
      {identity.refusal && <Answered of={identity}>{() => null}</Answered>}
      <Rows isWhole>
        {identity.answer && (
          <Row title={t.identityNumber} about={<code className="DevicePage-id">{identity.answer.deviceId}</code>}>
            <CopyButton text={() => identity.answer?.deviceId ?? ''} label={t.copyIdentity} />
          </Row>
        )}
        <Row title={t.export} about={t.exportAbout}>
          <Button busy={saving.isBusy} onClick={() => void saving.run()}>
            {t.exportVerb}
          </Button>
        </Row>
        <Row title={t.import} about={t.importAbout}>
          <Button busy={taking.isBusy} onClick={() => void take()}>
            {t.importVerb}…
          </Button>
        </Row>
      </Rows>
      {saving.answer && !saving.refusal && <Notice kind="good">{t.exported(saving.answer.path ?? '')}</Notice>}
      <Refused refusal={failed(saving.refusal)}>{t.notExported}</Refused>
      {taking.answer && !taking.refusal && <Notice kind="good">{t.imported}</Notice>}
      <Refused refusal={failed(taking.refusal)}>{t.notImported}</Refused>
    </OpeningRow>
  );
}
