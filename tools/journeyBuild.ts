/** What journeys run is built once, before the first of them starts: beside others, none meets half a program. */
import { buildApplication } from './build.ts';

export default async function setUp() {
  for (const isPackaged of [false, true]) await buildApplication({ isPackaged });
}
