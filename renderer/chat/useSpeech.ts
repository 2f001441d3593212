import { useMemo } from 'react';
import { chatWords } from '../words/chat.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import type { Speech } from './work/lines.ts';

/** The words of the chat with their language, the same object until that changes. */
export function useSpeech(): Speech {
  const t = useWords(chatWords);
  const language = useLanguage();
  return useMemo(() => ({ t, language }), [t, language]);
}
