/** Modules that are not needed for the first picture. */
import { useEffect, useState } from 'react';

export interface LaterModule<Module> {
  /** Null until it is there. */
  loaded: Module | null;
  load(): Promise<Module>;
}

export const laterModule = <Module>(load: () => Promise<Module>): LaterModule<Module> => ({
  loaded: null,
  async load() {
    this.loaded ??= await load();
    return this.loaded;
  },
});

/** The module, which comes once it is needed. Nobody waits for one that is there already, not even for one picture. */
export function useLaterModule<Module>(module: LaterModule<Module>, isNeeded = true): Module | null {
  const [loaded, setLoaded] = useState(module.loaded);
  useEffect(() => {
    if (!isNeeded || loaded) return;
    let isHere = true;
    void module.load().then(now => isHere && setLoaded(now));
    return () => {
      isHere = false;
    };
  }, [module, isNeeded, loaded]);
  return loaded ?? module.loaded;
}
