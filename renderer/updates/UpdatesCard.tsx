import type { HotState, UpdateState } from '../../window-contract/requests/updates.ts';
import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { Notice } from '../design/Notice.tsx';
import { useAction } from '../page/answers.ts';
import { api, ask } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { commonWords } from '../words/common.ts';
import { type Spoken, useWords } from '../words/useWords.ts';
import { restartForUpdate } from './restart.ts';
import { DOWNLOAD_PAGE } from './site.ts';
import { isNotDownloaded, pageUpdates, versions } from './updates.ts';
import { updateWords } from './updateWords.ts';

const goBack = api.hot.useBuiltin;
type T = Spoken<typeof updateWords>;

function aboutVersion(state: UpdateState, t: T): string {
  const { phase, version = '', percent = 0 } = state;
  switch (phase) {
    case 'idle':
      return t.idle;
    case 'checking':
    case 'available':
      return t.checking;
    case 'up_to_date':
      return t.upToDate;
    case 'downloading':
      return t.isDownloading(version, Math.floor(percent));
    case 'downloaded':
      return t.isReady(version);
    case 'cancelled':
      return t.cancelled(version);
    case 'error':
      return isNotDownloaded(state) ? t.failed(version) : t.notChecked;
    case 'unavailable':
      return t.unavailable;
    case 'dev_build':
      return t.developer;
  }
}

/** Null while they are those of the version above. */
function aboutPages({ phase, active, pending }: HotState, t: T): string | null {
  if (phase === 'rolled_back') return t.pagesRolledBack;
  if (phase === 'error') return t.pagesNotChecked;
  if (pending) return t.pagesPending;
  return active ? t.pagesActive : null;
}

/** What this computer runs, and what is newer. */
export function UpdatesCard() {
  const t = useWords(updateWords);
  const version = useStore(versions, held => held);
  const pages = useStore(pageUpdates, held => held);
  const goingBack = useAction(goBack);
  const code = version.error ?? pages.error;
  const news = aboutPages(pages, t);
  return (
    <Card title={t.title}>
      <CardRow label={t.version(version.currentVersion)} about={!version.error && aboutVersion(version, t)}>
        <VersionButton state={version} />
      </CardRow>
      <CardRow label={t.byHand}>
        <a className="Button" data-size="small" href={DOWNLOAD_PAGE} target="_blank" rel="noreferrer">
          {t.downloadPage}
        </a>
      </CardRow>
      {news !== null && (
        <CardRow label={t.pages} about={(version.error || !pages.error) && news}>
          {pages.active && (
            <Button busy={goingBack.isBusy} onClick={() => void goingBack.run()}>
              {t.useBuiltIn}
            </Button>
          )}
        </CardRow>
      )}
      {(goingBack.answer === false || goingBack.refusal) && <Notice kind="warning">{t.notNow}</Notice>}
      {code && <Notice code={code}>{version.error ? aboutVersion(version, t) : news}</Notice>}
    </Card>
  );
}

function VersionButton({ state }: { state: UpdateState }) {
  const { phase } = state;
  const t = useWords(updateWords);
  const common = useWords(commonWords);
  if (phase === 'downloading') return <Button onClick={() => void ask(api.update.cancel())}>{common.cancel}</Button>;
  if (phase === 'downloaded') return <Button onClick={() => void restartForUpdate()}>{t.restart}</Button>;
  if (phase === 'cancelled' || isNotDownloaded(state))
    return <Button onClick={() => void ask(api.update.retry())}>{common.retry}</Button>;
  const check = () => {
    void ask(api.update.check());
    void ask(api.hot.check());
  };
  return (
    <Button busy={phase === 'checking' || phase === 'available'} onClick={check}>
      {t.check}
    </Button>
  );
}
