/** What can get the keys of a window. */
export interface KeyTaker {
  keysMoved(hasKeys: boolean): void;
  /** Of a window that is drawn over another one. */
  followPerson?: (isActive: boolean) => void;
}

/** Whom a person types to in one window. While another window is active, nobody there hears them. */
export class WindowKeys {
  #holder: KeyTaker | null = null;
  #isActive = false;

  give(to: KeyTaker | null) {
    const before = this.#holder;
    if (to === before) return;
    this.#holder = to;
    if (!this.#isActive) return;
    before?.keysMoved(false);
    to?.keysMoved(true);
  }

  activate(isActive: boolean) {
    if (isActive === this.#isActive) return;
    this.#isActive = isActive;
    this.#holder?.keysMoved(isActive);
  }

  areAt = (taker: KeyTaker) => this.#holder === taker;
  reach = (taker: KeyTaker) => this.#isActive && this.#holder === taker;
}
