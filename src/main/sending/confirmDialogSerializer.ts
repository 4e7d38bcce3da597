/** Keeps at most one confirmation open, so that a yes can be meant for no other question. */

export class ConfirmDialogSerializer {
  #isOpen = false;

  isBusy(): boolean {
    return this.#isOpen;
  }

  /** Does not call `show` while another one is open. */
  async tryRun<Value>(show: () => Promise<Value>): Promise<{ ran: true; value: Value } | { ran: false }> {
    if (this.#isOpen) return { ran: false };
    this.#isOpen = true;
    try {
      return { ran: true, value: await show() };
    } finally {
      this.#isOpen = false;
    }
  }
}
