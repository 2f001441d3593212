import { NEW_CHAT } from '../../state/keptByConversation.ts';

const ASIDE = 'new:';
/** Where a new chat stands once the person has begun another one, until it has its conversation. */
export const asideOf = (id: string): string => ASIDE + id;
export const isAside = (place: string): boolean => place.startsWith(ASIDE);
export const isConversation = (place: string): boolean => place !== NEW_CHAT && !isAside(place);
