import type { PageSetup } from '../calls/messages';
import { openLine } from './openLine';
import { publishObject } from './publishObject';

/** Put in front of this script by the shell (`desktop/windows/pageScript.ts`). */
declare const setup: PageSetup;

const line = openLine(setup);
// Documents of other origins are shown, but reach nothing of the user's computer.
if (location.origin === setup.origin) publishObject(setup, line);
