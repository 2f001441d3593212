import { useEffect } from 'react';
import { useAnswer } from '../../page/useAnswer.ts';
import type { ProjectSource } from './source.ts';

/** Asks again whenever something of the project has changed. */
export function useFollowedAnswer<T>(source: ProjectSource, request: () => Promise<T>, about: string) {
  const asked = useAnswer(request, about);
  const { again } = asked;
  useEffect(() => source.onChanged(again), [source, again]);
  return asked;
}
