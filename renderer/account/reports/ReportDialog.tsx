import { useState } from 'react';
import { type ContentReport, contentReportBody } from '../../../core-adapter/account/contentReports.ts';
import { CONTENT_REPORT_NOTE_MAX, CONTENT_REPORT_REASONS } from '../../../core-contracts/account/contentReports.ts';
import { Button } from '../../design/Button.tsx';
import { Dialog } from '../../design/Dialog.tsx';
import { FormDialog } from '../../design/FormDialog.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { api } from '../../state/bridge.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import { reportWords } from './reportWords.ts';
import './ReportDialog.css';

const TITLES = {
  conversation: 'reportConversation',
  run: 'reportRun',
  message: 'reportMessage',
  artifact: 'reportArtifact',
} as const;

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
  const [reason, setReason] = useState<ContentReport['reason'] | null>(null);
  const [note, setNote] = useState('');
  const sending = useAction((body: ContentReport) => api.contentReports.request('POST', body));
  const isSent = sending.answer !== null;
  const send = () => {
    const body = contentReportBody({ targetKind, targetId, reason, note });
    if (body) void sending.run(body);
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
      isBusy={sending.isBusy}
      onClose={onClose}
      onSend={send}
    >
      <fieldset>
        <legend>{t.why}</legend>
        {CONTENT_REPORT_REASONS.map(one => (
          <label key={one}>
            <input type="radio" name="reason" checked={reason === one} onChange={() => setReason(one)} />
            {t[one]}
          </label>
        ))}
      </fieldset>
      <label className="ReportDialog-note">
        {t.note}
        <textarea
          rows={3}
          maxLength={CONTENT_REPORT_NOTE_MAX}
          value={note}
          onChange={event => setNote(event.target.value)}
        />
      </label>
      <Refused refusal={sending.refusal}>{t.notSent}</Refused>
    </FormDialog>
  );
}
