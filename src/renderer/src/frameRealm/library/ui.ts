/*
 * Makes the design module's exports reachable through one default object.
 */
import * as ui from '../../design/index.ts';

export default ui;
