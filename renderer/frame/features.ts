/** The features of the window, a line each. Their order is that of their rows in menus and lists. */

import { offers as models } from '../account/models/offers.ts';
import { offers as account } from '../account/offers.ts';
import { offers as plan } from '../account/plan/offers.ts';
import { offers as usage } from '../account/usage/offers.ts';
import { offers as admin } from '../admin/offers.ts';
import { offers as artifacts } from '../artifacts/offers.ts';
import { offers as browser } from '../browser/offers.ts';
import { offers as desktopControl } from '../desktop-control/offers.ts';
import { offers as developer } from '../developer/offers.ts';
import { offers as knowledge } from '../knowledge/offers.ts';
import { offers as connectors } from '../mcp/offers.ts';
import type { Offers } from '../page/slots.ts';
import { offers as permissions } from '../permissions/offers.ts';
import { offers as previews } from '../previews/offers.ts';
import { offers as projects } from '../projects/offers.ts';
import { offers as access } from '../runner/access/offers.ts';
import { offers as runner } from '../runner/offers.ts';
import { offers as settings } from '../settings/offers.ts';
import { offers as tasks } from '../tasks/offers.ts';
import { offers as terminal } from '../terminal/offers.ts';

// biome-ignore format: a line each.
export const features: readonly Offers[] = [
  tasks,
  projects,
  knowledge,
  artifacts,
  previews,
  terminal,
  settings,
  runner,
  browser,
  access,
  account,
  plan,
  usage,
  models,
  connectors,
  permissions,
  desktopControl,
  admin,
  developer,
];
