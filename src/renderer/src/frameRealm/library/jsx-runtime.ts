/*
 * Makes the JSX runtime's named exports reachable through one default object.
 */
import * as runtime from 'react/jsx-runtime';

export default runtime;
