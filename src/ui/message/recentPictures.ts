/** Pictures of letters that were left, for whoever comes back to them soon. */

/** As `data:` addresses */
const KEPT_CHARS = 24_000_000;

export type RecentPictures = ReturnType<typeof createRecentPictures>;

/** The oldest go first. Whoever shows a picture holds it by itself. */
export function createRecentPictures(keptChars = KEPT_CHARS) {
  const pictures = new Map<string, string>();
  let chars = 0;
  const drop = (name: string) => {
    chars -= pictures.get(name)?.length ?? 0;
    pictures.delete(name);
  };
  return {
    get: (name: string): string | undefined => pictures.get(name),
    put(name: string, dataUri: string): void {
      drop(name);
      pictures.set(name, dataUri);
      chars += dataUri.length;
      for (const oldest of pictures.keys()) {
        if (chars <= keptChars) break;
        drop(oldest);
      }
    },
  };
}
