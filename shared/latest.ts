/** A turn is current until the next one begins: what comes back for an older one is out of date. */
export interface Turn {
  readonly current: boolean;
}

/** "Still the newest?", asked after each wait. */
export class Latest {
  #turn = 0;

  next(): Turn {
    const turn = ++this.#turn;
    const isCurrent = () => this.#turn === turn;
    return {
      get current() {
        return isCurrent();
      },
    };
  }

  /** Makes every turn out of date without beginning another. */
  end(): void {
    this.#turn++;
  }
}
