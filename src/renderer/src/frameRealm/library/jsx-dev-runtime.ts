import { Fragment, jsx } from 'react/jsx-runtime';

/** For code compiled in development form, whose notes on where it comes from a built page has no use for. */
export default { Fragment, jsxDEV: jsx };
