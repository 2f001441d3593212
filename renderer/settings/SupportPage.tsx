import { OwnReports } from '../account/reports/OwnReports.tsx';
import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { Notice } from '../design/Notice.tsx';
import { useAction } from '../page/answers.ts';
import { api, type Refusal } from '../state/bridge.ts';
import { keptValues } from '../state/kept.ts';
import { SupportFacts } from '../support/SupportFacts.tsx';
import { UpdatesCard } from '../updates/UpdatesCard.tsx';
import { supportWords } from '../words/support.ts';
import { useWords } from '../words/useWords.ts';
import { supportPageWords } from './supportPageWords.ts';
import './SupportPage.css';

export function SupportPage() {
  const support = useWords(supportWords);
  return (
    <>
      <Card title={support.title}>
        <div className="SupportPage-facts">
          <SupportFacts />
        </div>
      </Card>
      <UpdatesCard />
      <OwnReports />
      <LocalData />
    </>
  );
}

/** What this computer keeps. Before anything is deleted the main process asks, in a box of the system. */
function LocalData() {
  const t = useWords(supportPageWords);
  const clearing = useAction(() => api.app.clearAllData());
  const leaving = useAction(() => api.app.uninstall());
  const refusal = clearing.refusal ?? leaving.refusal;
  return (
    <Card title={t.localData}>
      <CardRow label={t.clear} about={t.clearAbout}>
        <Button
          busy={clearing.isBusy}
          onClick={async () => {
            if (await clearing.run()) keptValues.clear();
          }}
        >
          {t.clearVerb}
        </Button>
      </CardRow>
      <CardRow label={t.uninstall} about={t.uninstallAbout}>
        <Button
          busy={leaving.isBusy}
          onClick={async () => {
            if (await leaving.run()) keptValues.clear();
          }}
        >
          {t.uninstallVerb}
        </Button>
      </CardRow>
      {refusal && <NotCleared refusal={refusal} />}
    </Card>
  );
}

function NotCleared({ refusal: { code } }: { refusal: Refusal }) {
  const t = useWords(supportPageWords);
  if (code === 'clear_all_data_cancelled') return null;
  return (
    <Notice kind="error" code={code}>
      {code === 'clear_all_data_automation_context' ? t.automated : code ? t.notAsked : t.notCleared}
    </Notice>
  );
}
