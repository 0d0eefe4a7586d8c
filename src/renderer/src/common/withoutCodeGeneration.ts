import { config } from 'zod/v4/core';

/** The pages' policy forbids code made at run time, which schemas would use to check faster. */
config({ jitless: true });
