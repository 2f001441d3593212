import type { Icon } from '../design/icons.tsx';
import { frameWords } from '../words/frame.ts';
import { type Text, useText, useWords } from '../words/useWords.ts';
import './SideRow.css';

export interface SideRowProps {
  icon: Icon;
  words: Text;
  isOpen: boolean;
  /** How many things wait there. */
  badge: number;
  onClick(): void;
}

/** A place or a page of the settings, in the side. */
export function SideRow({ icon: Icon, words, isOpen, badge, onClick }: SideRowProps) {
  const t = useWords(frameWords);
  const say = useText();
  return (
    <button type="button" className="SideRow" aria-current={isOpen ? 'page' : undefined} onClick={onClick}>
      <Icon />
      <span>{say(words)}</span>
      {badge > 0 && (
        <span className="SideRow-badge">
          <span aria-hidden="true">{badge}</span>
          <span className="Unseen">{t.waitsHere(badge)}</span>
        </span>
      )}
    </button>
  );
}
