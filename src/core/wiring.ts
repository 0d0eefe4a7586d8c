/** An area publishes only names that nobody before it has; the compiler names the others. */
type OnlyNew<Area, Above> = [keyof Area & keyof Above] extends [never]
  ? unknown
  : { readonly publishedBefore: keyof Area & keyof Above };

/** Areas that are built, and wait to be set going. */
export interface BuiltAreas<Services extends object> {
  readonly services: Services;
  /** Begins every area, in the order in which they were built. */
  start(): void;
}

/**
 * Puts areas together. Each is created from the ground and what stands above it, and publishes services to those below.
 * Once all are built, each is started: it registers its passes and hands areas above it the halves that they were built
 * without.
 */
export class Areas<Ground extends object, Services extends object> implements BuiltAreas<Services> {
  readonly services: Services;
  readonly #ground: Ground;
  readonly #starts: readonly (() => void)[];

  private constructor(ground: Ground, services: Services, starts: readonly (() => void)[]) {
    this.#ground = ground;
    this.services = services;
    this.#starts = starts;
  }

  static over<Ground extends object>(ground: Ground): Areas<Ground, object> {
    return new Areas(ground, {}, []);
  }

  with<Area extends object>(
    create: (above: Ground & Services) => Area & OnlyNew<Area, Ground & Services>,
    start: (all: Ground & Services & NoInfer<Area>) => void = () => {},
  ): Areas<Ground, Services & Area> {
    const above = { ...this.#ground, ...this.services };
    const area = create(above);
    const begin = () => start({ ...above, ...area });
    return new Areas(this.#ground, { ...this.services, ...area }, [...this.#starts, begin]);
  }

  /** Adds areas that another kind of computer is put together from as well. */
  withAll<Group extends object>(
    build: (above: Ground & Services) => BuiltAreas<Group>,
  ): Areas<Ground, Services & Group> {
    const group = build({ ...this.#ground, ...this.services });
    return new Areas(this.#ground, { ...this.services, ...group.services }, [
      ...this.#starts,
      () => group.start(),
    ]);
  }

  start(): void {
    for (const begin of this.#starts) begin();
  }
}
