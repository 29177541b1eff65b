import { afterAll } from 'vitest';
import { startVirtualDisplay } from '../../scripts/virtualDisplay.mjs';

// A screen for each test file: windows of others would take the focus, or lie in the way of the mouse.
const { display, stop } = await startVirtualDisplay();
process.env.DISPLAY = display;
afterAll(stop);
