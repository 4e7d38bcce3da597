/** Notices a page that hangs. One that is alive answers everything that it is sent; no clock runs while nothing is owed. */

/** A page that owes an answer for so long counts as hung. */
const HUNG_AFTER_MS = 10_000;
/** After a standstill of the whole computer its time is over before the answers that lie ready are read. */
const READING_MS = 1000;

export interface LivenessPorts {
  onHung(): void;
  /** It answers again after all. */
  onAnswering(): void;
}

export function createLiveness({ onHung, onAnswering }: LivenessPorts) {
  let owedAnswers = 0;
  let timer: NodeJS.Timeout | undefined;
  let isHung = false;

  function wait(): void {
    const hang = () => {
      isHung = true;
      onHung();
    };
    timer = setTimeout(() => (timer = setTimeout(hang, READING_MS).unref()), HUNG_AFTER_MS).unref();
  }

  function settle(): void {
    owedAnswers--;
    if (isHung) {
      isHung = false;
      onAnswering();
    }
    clearTimeout(timer);
    timer = undefined;
    if (owedAnswers > 0) wait();
  }

  return {
    isHung: () => isHung,
    owesAnswer: () => owedAnswers > 0,
    watch(answer: Promise<unknown>): void {
      owedAnswers++;
      if (!timer) wait();
      answer.then(settle, settle);
    },
    end: () => clearTimeout(timer),
  };
}
