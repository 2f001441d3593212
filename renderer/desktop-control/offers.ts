import type { Offers } from '../page/slots.ts';
import './grant.ts';
import './hand.ts';

export const offers: Offers = {};
