/** Under which a dragged conversation carries its id; of several, one a line. */
export const THREAD_DRAG_MIME = 'application/x-tavren-thread';
