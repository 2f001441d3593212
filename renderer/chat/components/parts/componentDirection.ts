import { directionOf } from '../../../markdown/direction.ts';

/** A component runs as its title does, or as its text where that is a name. The page runs from left to right. */
export function componentDirection(title: string | null, text = ''): 'rtl' | undefined {
  const ofTitle = directionOf(title ?? '');
  const direction = ofTitle === 'rtl' || ofTitle === 'ltr' ? ofTitle : directionOf(text);
  return direction === 'rtl' ? 'rtl' : undefined;
}
