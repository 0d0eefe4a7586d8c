import { CREW_HOVER, inCrewZone } from '../../../shared/stage/orbit/crewHover.ts';
import { crewHit, stageMarks } from '../../../shared/stage/orbit/stageMarks.ts';
import type { OrbitFrame, StagePoint } from '../../../shared/stage/orbitFrame.ts';
import type { StagePointer } from '../../../shared/stage/stageClock.ts';

/** A pointer that was left lying among the crew slows nothing. */
const LEFT_MS = 4000;

/** Finds out on whom of the crew the pointer is, while both move. */
export class CrewPointer {
  readonly #layer: HTMLElement;
  readonly #heard = new AbortController();
  /** In the page's pixels from the steerwright's middle. */
  #at: StagePoint | undefined;
  #movedAt = Number.NEGATIVE_INFINITY;
  #hasMoved = false;
  #held: string | undefined;
  #dismissed: string | undefined;

  /** `layer` has its corner in the steerwright's middle. */
  constructor(layer: HTMLElement) {
    this.#layer = layer;
    const { signal } = this.#heard;
    addEventListener('pointermove', (event) => this.#follow(event), { passive: true, signal });
    document.documentElement.addEventListener('pointerleave', () => this.#forget(), { signal });
  }

  /** Its summary was closed: it stays closed, and the stage goes on, until the pointer has left it. */
  dismiss(): void {
    this.#dismissed = this.#held;
  }

  /** On whom the pointer is, and what that means for the stage's pace. */
  update(frame: OrbitFrame, scale: number): { readonly on: string | undefined; readonly pace: StagePointer } {
    const at = this.#at;
    if (!at || this.#layer.dataset.interactive !== 'true') {
      this.#held = undefined;
      this.#dismissed = undefined;
      return { on: undefined, pace: 'away' };
    }
    const hit = crewHit(stageMarks(frame), at.x, at.y, { scale, held: this.#held });
    // Whoever drifts under a pointer that lies still isn't meant.
    if (hit === this.#held || this.#hasMoved) this.#held = hit;
    else this.#held = undefined;
    this.#hasMoved = false;
    if (this.#held !== this.#dismissed) this.#dismissed = undefined;
    if (this.#dismissed !== undefined) return { on: undefined, pace: 'away' };
    if (this.#held !== undefined) return { on: this.#held, pace: 'on' };
    const isNear = performance.now() - this.#movedAt < LEFT_MS && inCrewZone(frame, at.x, at.y, scale);
    return { on: undefined, pace: isNear ? 'near' : 'away' };
  }

  end(): void {
    this.#heard.abort();
  }

  #forget(): void {
    this.#at = undefined;
  }

  #follow({ clientX, clientY, target, pointerType }: PointerEvent): void {
    const stage = this.#layer.closest('.window-stage');
    const isOnStage = target instanceof Node && (stage?.contains(target) || target.contains(stage));
    // On its way to the keys in a summary the pointer still means the one whose summary it is.
    if (this.#held !== undefined && this.#isOnSummary(clientX, clientY)) return;
    if (!isOnStage || pointerType === 'touch') {
      this.#forget();
      return;
    }
    const { left, top } = this.#layer.getBoundingClientRect();
    const zoom = this.#layer.currentCSSZoom;
    this.#at = { x: (clientX - left) / zoom, y: (clientY - top) / zoom };
    this.#movedAt = performance.now();
    this.#hasMoved = true;
  }

  #isOnSummary(x: number, y: number): boolean {
    const summary = document.querySelector('.crew-summary:has(button)')?.getBoundingClientRect();
    if (!summary) return false;
    const lead = CREW_HOVER.leadPx * this.#layer.currentCSSZoom;
    const { left, right, top, bottom } = summary;
    return x > left - lead && x < right + lead && y > top && y < bottom;
  }
}
