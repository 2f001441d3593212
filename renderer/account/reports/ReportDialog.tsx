import { type ContentReport, contentReportBody } from '../../../core-adapter/account/contentReports.ts';
import { CONTENT_REPORT_NOTE_MAX, CONTENT_REPORT_REASONS } from '../../../core-contracts/account/contentReports.ts';
import type { OwnReport } from '../../../core-contracts/account/ownReports.ts';
import { nullable, record } from '../../../shared/reading/read.ts';
import { oneOf, text } from '../../../shared/reading/values.ts';
import { Button } from '../../design/Button.tsx';
import { Dialog } from '../../design/Dialog.tsx';
import { FormDialog } from '../../design/FormDialog.tsx';
import { TextArea } from '../../design/TextArea.tsx';
import { Refused } from '../../page/Answered.tsx';
import { doneOnce, newIn, useAction } from '../../page/answers.ts';
import { useFields } from '../../page/typed/useFields.ts';
import { api, isRefusal } from '../../state/bridge.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import { readOwnReports } from './OwnReports.tsx';
import { reportWords } from './reportWords.ts';
import './ReportDialog.css';

const TITLES = {
  conversation: 'reportConversation',
  run: 'reportRun',
  message: 'reportMessage',
  artifact: 'reportArtifact',
} as const;

const readFields = record({
  reason: nullable(oneOf(CONTENT_REPORT_REASONS)),
  note: text(CONTENT_REPORT_NOTE_MAX, 0),
});

export interface ReportDialogProps {
  open: boolean;
  onClose(): void;
  /** As Core knows it. */
  targetKind: ContentReport['targetKind'];
  targetId: string;
}

/**
 * Reports something that should not be there. A page loads it when it is asked for:
 * `lazy(() => import('../account/reports/ReportDialog.tsx'))`.
 */
export default function ReportDialog({ open, onClose, targetKind, targetId }: ReportDialogProps) {
  const t = useWords(reportWords);
  const common = useWords(commonWords);
  const { fields, change, forget, send, saved } = useFields('report', `${targetKind} ${targetId}`, readFields, () => ({
    reason: null,
    note: '',
  }));
  const { reason, note } = fields;
  const sending = useAction(async (body: ContentReport) => {
    const list = async () => {
      const reports = await readOwnReports();
      return isRefusal(reports) ? null : reports;
    };
    const isIt = (one: OwnReport) => one.targetKind === body.targetKind && one.reason === body.reason;
    let before: Awaited<ReturnType<typeof list>> = null;
    return doneOnce(
      ['report', body],
      async () => {
        before = await list();
        return api.contentReports.request('POST', body);
      },
      () => newIn(before, list, isIt),
    );
  });
  const isSent = sending.answer !== null;
  const report = async () => {
    const body = contentReportBody({ targetKind, targetId, reason, note });
    if (body && (await send(t[TITLES[targetKind]], () => sending.run(body)))) saved(fields);
  };
  if (isSent) {
    return (
      <Dialog
        open={open}
        onClose={onClose}
        title={t.thanks}
        about={t.thanksAbout}
        width={420}
        actions={<Button onClick={onClose}>{common.close}</Button>}
      />
    );
  }
  return (
    <FormDialog
      className="ReportDialog"
      open={open}
      title={t[TITLES[targetKind]]}
      about={t.about}
      width={420}
      verb={t.send}
      isWhole={reason !== null}
      onClose={() => {
        onClose();
        forget();
      }}
      onSend={report}
    >
      <fieldset>
        <legend>{t.why}</legend>
        {CONTENT_REPORT_REASONS.map(one => (
          <label key={one}>
            <input type="radio" name="reason" checked={reason === one} onChange={() => change({ reason: one })} />
            {t[one]}
          </label>
        ))}
      </fieldset>
      <TextArea
        label={t.note}
        rows={3}
        maxLength={CONTENT_REPORT_NOTE_MAX}
        value={note}
        onValue={value => change({ note: value })}
      />
      <Refused refusal={sending.refusal}>{t.notSent}</Refused>
    </FormDialog>
  );
}
