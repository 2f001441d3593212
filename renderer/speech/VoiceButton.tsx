import { useCallback, useEffect, useState } from 'react';
import { Button } from '../design/Button.tsx';
import { IconButton } from '../design/IconButton.tsx';
import { CheckIcon, MicrophoneIcon } from '../design/icons.tsx';
import { Notice } from '../design/Notice.tsx';
import { Spinner } from '../design/Spinner.tsx';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { commonWords } from '../words/common.ts';
import { useWords } from '../words/useWords.ts';
import { speechWords } from './speechWords.ts';
import './VoiceButton.css';
import { onSpeak, type Said, speak, stopVoice, throwAway, unwritten, voice, writeAgain } from './voice.ts';

export interface VoiceProps {
  chat: string;
  /** What was said, for the message field; null when nothing came of it. */
  onEnd(said: Said): void;
}

export function VoiceButton({ chat, onEnd }: VoiceProps) {
  const t = useWords(speechWords);
  const { phase, since, chat: spokenFor } = useStore(voice, held => held);
  const start = useCallback(async () => onEnd(await speak(chat)), [chat, onEnd]);
  useEffect(
    // The main process has seen the shortcut before the page, which never gets it.
    () => api.speech.onShortcut(() => (voice.get().phase === 'recording' ? stopVoice() : void start())),
    [start],
  );
  useEffect(() => onSpeak(() => void start()), [start]);
  if (phase === 'recording') {
    return (
      <span className="Voice" role="status">
        <i aria-hidden="true" />
        <span className="Unseen">{t.recording}</span>
        <Elapsed since={since} />
        <IconButton icon={CheckIcon} label={t.stop} shortcut="CmdOrCtrl+Shift+." side="top" onClick={stopVoice} />
      </span>
    );
  }
  if (phase === 'writing' && spokenFor === chat) {
    return (
      <span className="Voice" role="status">
        <Spinner />
        {t.writing}
      </span>
    );
  }
  return (
    <IconButton
      icon={MicrophoneIcon}
      label={t.speak}
      shortcut="CmdOrCtrl+Shift+."
      side="top"
      aria-disabled={phase !== 'idle' || undefined}
      onClick={() => void start()}
    />
  );
}

function Elapsed({ since }: { since: number }) {
  const [now, setNow] = useState(() => performance.now());
  useEffect(() => {
    const timer = setInterval(() => setNow(performance.now()), 250);
    return () => clearInterval(timer);
  }, []);
  const seconds = Math.max(0, Math.floor((now - since) / 1000));
  return (
    <time>
      {Math.floor(seconds / 60)}:{String(seconds % 60).padStart(2, '0')}
    </time>
  );
}

/** Why nothing was written, and what can be done about it. */
export function VoiceProblem({ chat, onEnd }: VoiceProps) {
  const t = useWords(speechWords);
  const common = useWords(commonWords);
  const { phase, problem, chat: spokenFor } = useStore(voice, held => held);
  const isUnwritten = useStore(unwritten, all => all.some(one => one.chat === chat));
  if (isUnwritten && phase !== 'writing') {
    const ways = (
      <>
        <Button size="small" disabled={phase !== 'idle'} onClick={async () => onEnd(await writeAgain(chat))}>
          {common.retry}
        </Button>
        <Button size="small" kind="quiet" onClick={() => throwAway(chat)}>
          {t.throwAway}
        </Button>
      </>
    );
    return (
      <div className="Composer-problem">
        <Notice kind="warning" action={ways}>
          {t.notWritten}
        </Notice>
      </div>
    );
  }
  if (!problem || spokenFor !== chat) return null;
  const open = (
    <Button size="small" onClick={() => void api.permissions.openSettings('microphone')}>
      {t.openSettings}
    </Button>
  );
  return (
    <div className="Composer-problem">
      <Notice kind="warning" action={problem === 'denied' && open}>
        {t[problem]}
      </Notice>
    </div>
  );
}
