import { frameBridge } from '../../frameRealm/realm/bridge.ts';
import { mountMap } from './mountMap.ts';

// Stands at the end of the map's own part of a card's body: everything before it has been read.
const part = document.currentScript?.parentElement;
if (part) void mountMap(part, frameBridge());
