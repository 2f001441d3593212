/**
 * Pages that move by themselves, as shops, news and players do. `/browse http://moving.example.com/shop` in the chat lets the
 * assistant press all that one of them offers; at its end each page tells what it was made to do.
 */
import { openFolder } from './layouts.ts';

export const MOVING_PAGES = [
  ...['shop', 'news', 'chat', 'auction', 'player', 'studio', 'search', 'servers', 'tickets', 'calendar', 'board'],
] as const;
export const openMovingSite = () => openFolder('moving');
