/** Words that were put into a text as a whole, such as a template's. Undo takes them out again, and redo puts them back. */

/** Hears it each time, for what came or goes with the words. */
export type FollowWords = (isIn: boolean) => void;

export function createAddedWords<Text>(isSame: (one: Text, other: Text) => boolean) {
  const added: { before: Text; after: Text; isIn: boolean; follow: FollowWords }[] = [];
  return {
    note: (before: Text, after: Text, follow: FollowWords) => void added.push({ before, after, isIn: true, follow }),
    /** After a step of undo or redo. Others may lead to the same text, from elsewhere. */
    noteStep(former: Text, text: Text): void {
      for (const words of added) {
        const [from, to] = words.isIn ? [words.after, words.before] : [words.before, words.after];
        if (!isSame(former, from) || !isSame(text, to)) continue;
        words.isIn = !words.isIn;
        words.follow(words.isIn);
      }
    },
  };
}
