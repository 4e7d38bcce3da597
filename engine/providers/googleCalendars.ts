/** Google's calendars, read over its own interface. */
import * as z from 'zod/mini';
