/** What the engine writes before an erase waits beside each of its files under this name, until that file is gone. */
export const SURVIVORS_SUFFIX = '.survivors';
