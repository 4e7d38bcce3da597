/** The way to a first calendar, wherever somebody misses one. */
import { settingsPlace } from '../settings/settingsPlace.ts';

export const ADD_CALENDAR = { label: 'Add a calendar', run: () => settingsPlace.open('accounts') };
