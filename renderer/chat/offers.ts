import type { Offers } from '../page/slots.ts';
// What a chat asks the person is told also while none is open.
import './state/stores.ts';

export const offers: Offers = {};
