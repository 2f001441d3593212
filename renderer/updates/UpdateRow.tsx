import { Button } from '../design/Button.tsx';
import { api, ask } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { commonWords } from '../words/common.ts';
import { useWords } from '../words/useWords.ts';
import { restartForUpdate } from './restart.ts';
import { isNotDownloaded, versions } from './updates.ts';
import { updateWords } from './updateWords.ts';
import './UpdateRow.css';

/** Above the account, while there is something to tell of a new version. What a person has stopped is not brought up again. */
export function UpdateRow() {
  const t = useWords(updateWords);
  const common = useWords(commonWords);
  const state = useStore(versions, held => held);
  const { phase, percent = 0 } = state;
  if (phase === 'downloading') {
    const whole = Math.floor(percent);
    return (
      <div className="UpdateRow">
        <span className="UpdateRow-words">{t.downloading(whole)}</span>
        <Button size="small" kind="quiet" onClick={() => void ask(api.update.cancel())}>
          {common.cancel}
        </Button>
        <progress className="UpdateRow-progress" max={100} value={whole} aria-label={t.downloading(whole)} />
      </div>
    );
  }
  if (phase === 'downloaded') {
    return (
      <div className="UpdateRow" role="status">
        <span className="UpdateRow-words">{t.ready}</span>
        <Button size="small" onClick={() => void restartForUpdate()}>
          {t.restart}
        </Button>
      </div>
    );
  }
  if (!isNotDownloaded(state)) return null;
  return (
    <div className="UpdateRow" role="status">
      <span className="UpdateRow-words">{t.notDownloaded}</span>
      <Button size="small" onClick={() => void ask(api.update.retry())}>
        {common.retry}
      </Button>
    </div>
  );
}
