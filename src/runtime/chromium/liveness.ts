/** Notices a page that hangs. One that is alive answers everything that it is sent; no clock runs while nothing is owed. */

/** A page that owes an answer for so long counts as hung. */
const HUNG_AFTER_MS = 10_000;

export interface LivenessPorts {
  onHung(): void;
  /** It answers again after all. */
  onAnswering(): void;
}

export function createLiveness({ onHung, onAnswering }: LivenessPorts) {
  let owedAnswers = 0;
  let timer: NodeJS.Timeout | undefined;
  let isHung = false;

  function settle(): void {
    owedAnswers--;
    if (isHung) {
      isHung = false;
      onAnswering();
    }
    if (owedAnswers > 0) timer?.refresh();
    else {
      clearTimeout(timer);
      timer = undefined;
    }
  }

  return {
    isHung: () => isHung,
    owesAnswer: () => owedAnswers > 0,
    watch(answer: Promise<unknown>): void {
      owedAnswers++;
      timer ??= setTimeout(() => {
        isHung = true;
        onHung();
      }, HUNG_AFTER_MS).unref();
      answer.then(settle, settle);
    },
    end: () => clearTimeout(timer),
  };
}
