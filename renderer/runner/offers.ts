import type { Offers } from '../page/slots.ts';
// Whoever works on this computer may ask at any time.
import './approvals/approvals.tsx';

export const offers: Offers = {};
