/*
 * Gathers the contracts module's runtime exports into one default object.
 */
import * as contracts from '../realm/contracts.ts';

export default contracts;
