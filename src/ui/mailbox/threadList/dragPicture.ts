/** What hangs from the pointer while mail is dragged: small and beside it, so that the folder below stays in sight. */
export function showDragged({ dataTransfer }: Pick<DragEvent, 'dataTransfer'>, text: string): void {
  const picture = document.createElement('div');
  picture.className = 'drag-picture';
  picture.setAttribute('aria-hidden', 'true');
  picture.append(Object.assign(document.createElement('span'), { textContent: text }));
  document.body.append(picture);
  dataTransfer?.setDragImage(picture, 0, 0);
  // The browser takes its picture after this event.
  setTimeout(() => picture.remove());
}
