/*
 * Makes React's named exports reachable through one default object.
 */
import * as React from 'react';

export default React;
