import { namedBlanks } from '../../shared/shownText.ts';
import { type Text, useText } from '../words/useWords.ts';
import type { Ask } from './slots.ts';

/** For the element around a question: it takes the focus in place of the buttons, and is read out then. */
export const questionPlace = ({ id }: Ask, spoken: string) => ({
  tabIndex: -1,
  'data-question': id,
  'aria-label': spoken,
});

/** The words of a question, whoever wrote them. */
export function useQuestionText(): (text: Text) => string {
  const say = useText();
  return text => namedBlanks(say(text));
}
