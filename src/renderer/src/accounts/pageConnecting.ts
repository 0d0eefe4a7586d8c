/*
 * Keeps the page's connect step in a store outside React: the connecting object writes it, and
 * components follow it through the hook.
 */
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { type ConnectStep, createConnecting, NO_STEP } from './connecting.ts';

const store = createStore<ConnectStep>(() => NO_STEP);

/** Connects accounts for this page. */
export const connecting = createConnecting(ambrovex, (step) => store.setState(step));

export function useConnectStep(): ConnectStep {
  return useStore(store);
}
