import { Popover } from '@base-ui/react/popover';
import { useRef, useState } from 'react';
import { IconButton } from '../../design/IconButton.tsx';
import { InfoIcon } from '../../design/icons.tsx';
import { PopUp } from '../../design/PopUp.tsx';
import { laterModule, useLaterModule } from '../../state/later.ts';
import type { ChatMessage } from '../state/chatState.ts';
import './MessageDetails.css';
import { useSpeech } from '../state/useSpeech.ts';

export interface MessageDetailsProps {
  chatId: string;
  message: ChatMessage;
  onReport(): void;
}

const messageFacts = laterModule(() => import('./MessageFacts.tsx'));

/** Where a reply comes from, what it read and what it took. */
export function MessageDetails({ chatId, message, onReport }: MessageDetailsProps) {
  const { t } = useSpeech();
  const [isOpen, setOpen] = useState(false);
  const facts = useLaterModule(messageFacts, isOpen);
  const wantsToReport = useRef(false);
  const onSettled = (isShown: boolean) => {
    // Not before this is closed and has given the focus back. A quick hand chooses while it is still opening.
    if (isShown || isOpen) return;
    if (wantsToReport.current) onReport();
    wantsToReport.current = false;
  };
  return (
    <Popover.Root open={isOpen} onOpenChange={setOpen} onOpenChangeComplete={onSettled}>
      <Popover.Trigger render={<IconButton size="small" icon={InfoIcon} label={t.details} />} />
      <PopUp className="MessageDetails" label={t.details}>
        {facts && <facts.MessageFacts chatId={chatId} message={message} />}
        <Popover.Close
          className="MessageDetails-report"
          onClick={() => {
            wantsToReport.current = true;
          }}
        >
          {t.report}
        </Popover.Close>
      </PopUp>
    </Popover.Root>
  );
}
