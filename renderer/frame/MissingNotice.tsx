import { Button } from '../design/Button.tsx';
import { Notice } from '../design/Notice.tsx';
import { useOffers } from '../page/offered.ts';
import { commonWords } from '../words/common.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';
import './StorageNotice.css';

/** Questions for the person may be among what is missing, so it stands over everything, and until it is mended. */
export function MissingNotice() {
  const t = useWords(frameWords);
  const common = useWords(commonWords);
  const { hasFailed } = useOffers();
  if (!hasFailed) return null;
  const again = (
    <Button size="small" onClick={() => location.reload()}>
      {common.retry}
    </Button>
  );
  return (
    <div className="StorageNotice">
      <Notice kind="error" action={again}>
        {t.partMissing}
      </Notice>
    </div>
  );
}
