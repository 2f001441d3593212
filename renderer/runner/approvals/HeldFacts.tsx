import { useEffect } from 'react';
import { Answered } from '../../page/Answered.tsx';
import type { AskFieldsProps } from '../../page/slots.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { isRefusal } from '../../state/bridge.ts';
import { heldApprovals } from './approvals.ts';
import './ApprovalFacts.css';

/** The files that wait, and what would become of them. */
export function HeldFacts({ ask: { id }, onComing }: AskFieldsProps) {
  const lines = useAnswer(async () => {
    const text = await heldApprovals.read(id);
    return isRefusal(text) ? text : { text };
  }, id);
  const isComing = lines.answer === null && !lines.refusal;
  useEffect(() => onComing?.(isComing), [isComing, onComing]);
  return (
    <div className="ApprovalFacts">
      <Answered of={lines} lines={2}>
        {({ text }) => <pre className="ApprovalFacts-list">{text}</pre>}
      </Answered>
    </div>
  );
}
