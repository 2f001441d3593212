import {
  type ComponentProps,
  type KeyboardEvent,
  lazy,
  type RefObject,
  Suspense,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
} from 'react';
import { flushSync } from 'react-dom';
import { withoutHidden } from '../../../shared/shownText.ts';
import { Button } from '../../design/Button.tsx';
import { IconButton } from '../../design/IconButton.tsx';
import { ArrowUpIcon, StopIcon } from '../../design/icons.tsx';
import { Lines } from '../../design/Lines.tsx';
import { Notice } from '../../design/Notice.tsx';
import { offerFocus } from '../../design/offerFocus.ts';
import { besideSecret, holdsBack, messageField, mustBeTold } from '../../page/chatField.ts';
import { newChats } from '../../page/newChat.ts';
import { useStore } from '../../state/createStore.ts';
import './Composer.css';
import { VpnChip } from '../../runner/vpn/VpnChip.tsx';
import { VoiceButton, VoiceProblem } from '../../speech/VoiceButton.tsx';
import { type Said, voice } from '../../speech/voice.ts';
import { NEW_CHAT } from '../../state/keptByConversation.ts';
import { Asks } from '../dock/Asks.tsx';
import { Held } from '../dock/Held.tsx';
import { NowLines } from '../dock/NowLines.tsx';
import { Told } from '../dock/Told.tsx';
import { outbox } from '../state/stores.ts';
import { useSpeech } from '../state/useSpeech.ts';
import { AddButton, Chips, Notes, takeGiven, useAttachedThings } from './Attachments.tsx';
import { sendsMessage } from './composerKeys.ts';
import { ModelMenu } from './ModelMenu.tsx';
import { SendProblemNotice } from './SendProblemNotice.tsx';

const ChatFolder = lazy(async () => ({ default: (await import('../../runner/folders/ChatFolder.tsx')).ChatFolder }));

export interface ComposerProps {
  conversationId: string | null;
  field: RefObject<HTMLTextAreaElement | null>;
  /** In place of sending it here. */
  onSend?(): void;
}

const PLACEHOLDERS = {
  ready: 'placeholder',
  sending: 'placeholderRunning',
  running: 'placeholderRunning',
  asked: 'placeholderAsked',
} as const;

/** Chinese is written without spaces between the words. */
const NEEDS_NO_SPACE = /[\s\p{Script=Han}\u3000-\u303f\uff00-\uffef]$/u;

const joined = (text: string, more: string) =>
  text === '' || /^(?:\s|$)/.test(more) || NEEDS_NO_SPACE.test(text) ? text + more : `${text} ${more}`;
/** What stood before the caret when the person had spoken: they write on while it becomes text. */
let textBefore = '';
voice.subscribe(() => {
  const { phase, chat } = voice.get();
  if (phase !== 'writing') return;
  const text = outbox.textOf(chat);
  textBefore = text.slice(0, fieldOf(text)?.selectionStart);
});
/** None where another chat is open by now. */
function fieldOf(text: string) {
  const field = messageField();
  return field?.value === text ? field : null;
}

function addSaid(chatId: string, said: string) {
  const text = outbox.textOf(chatId);
  const at = text.startsWith(textBefore) ? textBefore.length : text.length;
  const field = fieldOf(text);
  const left = field ? field.value.length - field.selectionEnd : 0;
  // What is written anew has the caret at its end.
  flushSync(() => outbox.write(chatId, joined(joined(text.slice(0, at), said), text.slice(at))));
  if (field && left > 0) field.setSelectionRange(field.value.length - left, field.value.length - left);
}

/** Also where it was asked for on a page without a message. */
let answeredNewChat = newChats.get().count;

export function Composer({ conversationId, field, onSend }: ComposerProps) {
  const { t } = useSpeech();
  const chatId = conversationId ?? NEW_CHAT;
  const state = useStore(outbox.now, () => outbox.stateOf(chatId));
  const isStopping = useStore(outbox.now, () => outbox.isStopping(chatId));
  const isBlank = useStore(outbox, () => outbox.textOf(chatId).trim() === '');
  const shown = useRef(chatId);
  shown.current = chatId;
  const canSend = state === 'ready' || state === 'asked';
  const attached = useAttachedThings(chatId);
  const isEmpty = isBlank && attached.count === 0;
  const canStop = !canSend;

  const asked = useStore(newChats, ({ count }) => count);
  useLayoutEffect(() => {
    // A draft goes on where it ended. Another one brings its own end, and a chat that only gets its name leaves the caret.
    const end = field.current?.value.length ?? 0;
    field.current?.setSelectionRange(end, end);
  }, [field]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever opens another chat writes there.
  useLayoutEffect(() => {
    if (asked === answeredNewChat) offerFocus(field.current);
    else field.current?.focus();
    answeredNewChat = asked;
  }, [chatId, field, asked]);

  const endVoice = useCallback(
    ({ chat, text: said }: Said) => {
      if (said !== null) addSaid(chat, said);
      // The button that was pressed is gone, and what was said can be sent.
      if (shown.current === chat) offerFocus(field.current);
    },
    [field],
  );
  const stop = () => {
    if (isStopping) return;
    outbox.stop(chatId);
    // The button goes away once it is stopped.
    field.current?.focus({ preventScroll: true });
  };
  const send = onSend ?? (() => outbox.enter(chatId));
  const press = () => void (mustBeTold() || send());
  function onKeyDown(event: KeyboardEvent) {
    const { key, shiftKey, altKey, keyCode, nativeEvent } = event;
    if (!sendsMessage({ key, shiftKey, altKey, keyCode, isComposing: nativeEvent.isComposing })) return;
    event.preventDefault();
    // Held down, it was meant for what came before.
    if (!event.repeat && !holdsBack()) send();
  }

  return (
    <div className="Composer">
      <div className="Composer-column">
        <Told conversationId={chatId} field={field} />
        <Asks conversationId={conversationId} field={field} />
        <NowLines conversationId={conversationId} />
        <Held chatId={chatId} />
        <SendProblemNotice chatId={chatId} />
        <VoiceProblem chat={chatId} onEnd={endVoice} />
        <WhereSecretsGo />
        <div className="Composer-box">
          <Chips chatId={chatId} />
          <Field
            chatId={chatId}
            ref={field}
            aria-label={t.message}
            placeholder={t[PLACEHOLDERS[state]]}
            onKeyDown={onKeyDown}
          />
          <div className="Composer-bar">
            <AddButton chatId={chatId} />
            <ModelMenu conversationId={conversationId} />
            <Suspense>
              <ChatFolder chat={chatId} />
            </Suspense>
            <VpnChip />
            <span className="Composer-hint" role="status">
              {attached.stops}
            </span>
            <VoiceButton chat={chatId} onEnd={endVoice} />
            {/* An answer to a question comes beside what stops it, which stays where it is. */}
            {!canStop && (state !== 'asked' || !isEmpty) && (
              <Button className="Composer-send" kind="primary" aria-label={t.send} disabled={isEmpty} onClick={press}>
                <ArrowUpIcon />
              </Button>
            )}
            {canStop || state === 'asked' ? (
              <IconButton
                className="Composer-stop"
                icon={StopIcon}
                label={isStopping ? t.stopping : t.stop}
                shortcut="Escape"
                side="top"
                aria-disabled={isStopping || undefined}
                onClick={stop}
              />
            ) : null}
          </div>
        </div>
        <Notes chatId={chatId} />
      </div>
    </div>
  );
}

function WhereSecretsGo() {
  const { t } = useSpeech();
  const { isTold } = useStore(besideSecret, held => held);
  return (
    isTold && (
      <div className="Composer-problem">
        <Notice>{t.secretGoesThere}</Notice>
      </div>
    )
  );
}

const BROUGHT: ReadonlySet<string> = new Set(['insertFromPaste', 'insertFromDrop']);

/**
 * What is copied elsewhere can spell out what nobody sees, and would be the person's own words from here on. It is cleaned
 * before it is put in: a field that is written anew forgets where the caret stood, and what can be undone.
 */
function bringShown(event: InputEvent) {
  const { inputType, data } = event;
  const shown = BROUGHT.has(inputType) && data !== null ? withoutHidden(data) : data;
  if (shown === data) return;
  event.preventDefault();
  document.execCommand('insertText', false, shown ?? '');
}

interface FieldProps extends ComponentProps<'textarea'> {
  chatId: string;
  ref: RefObject<HTMLTextAreaElement | null>;
}

/** Apart from all that stands around it, which no key changes. */
function Field({ chatId, ref, ...more }: FieldProps) {
  const text = useStore(outbox, () => outbox.textOf(chatId));
  useEffect(() => {
    const field = ref.current!;
    field.addEventListener('beforeinput', bringShown);
    return () => field.removeEventListener('beforeinput', bringShown);
  }, [ref]);
  return (
    <Lines
      ref={ref}
      data-kept
      data-chat={chatId}
      className="Composer-field"
      rows={1}
      value={text}
      onChange={({ target }) => outbox.write(chatId, target.value)}
      onPaste={event => takeGiven(event.clipboardData, chatId, 'paste') && event.preventDefault()}
      {...more}
    />
  );
}
