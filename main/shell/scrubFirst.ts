// The first import of the entry point: modules read their settings while they load.
import { scrubMainProcessEnv } from '../shared/platform/processEnvironment.ts';

scrubMainProcessEnv();
