import type { Offers } from '../page/slots.ts';
import './grant.ts';

export const offers: Offers = {};
