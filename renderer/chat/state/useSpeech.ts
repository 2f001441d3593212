import { useMemo } from 'react';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { chatWords } from './chatWords.ts';
import type { Speech } from './lines.ts';

/** The words of the chat with their language, the same object until that changes. */
export function useSpeech(): Speech {
  const t = useWords(chatWords);
  const language = useLanguage();
  return useMemo(() => ({ t, language }), [t, language]);
}
