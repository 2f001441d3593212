import type { Offers } from '../page/slots.ts';

export const offers: Offers = {};
