import { mountCardStage } from './mountCardStage.ts';

// Stands at the end of a card's body: its markup has been read.
mountCardStage();
