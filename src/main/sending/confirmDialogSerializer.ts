/** Keeps at most one confirmation open, so that a yes can be meant for no other question. */

export class ConfirmDialogSerializer {
  /** The operations that are asked about, or wait for that. */
  readonly #operations = new Set<string>();
  #last: Promise<void> = Promise.resolve();

  isBusy(): boolean {
    return this.#operations.size > 0;
  }

  /** Asks once all earlier questions are answered. About one operation there is one question at a time. */
  async runInTurn<Value>(
    operationId: string,
    show: () => Promise<Value>,
  ): Promise<{ ran: true; value: Value } | { ran: false }> {
    if (this.#operations.has(operationId)) return { ran: false };
    this.#operations.add(operationId);
    const turn = Promise.withResolvers<void>();
    const before = this.#last;
    this.#last = turn.promise;
    try {
      await before;
      return { ran: true, value: await show() };
    } finally {
      this.#operations.delete(operationId);
      turn.resolve();
    }
  }

  /** For what need not be asked later: does not call `show` while a question is open. */
  async tryRun<Value>(show: () => Promise<Value>): Promise<{ ran: true; value: Value } | { ran: false }> {
    return this.isBusy() ? { ran: false } : this.runInTurn('', show);
  }
}
