/*
 * Starts the panel as this module loads, without awaiting it.
 */
import { bootPanel } from '../realm/bootPanel.tsx';

void bootPanel();
