/** An area publishes only names that nobody before it has; the compiler names the others. */
type OnlyNew<Area, Above> = [keyof Area & keyof Above] extends [never]
  ? unknown
  : { readonly publishedBefore: keyof Area & keyof Above };

/**
 * Puts areas together. Each is created from the ground and what stands above it, and publishes services to those below.
 * What an area needs of a later one it awaits: the type of its second argument, `later`, names it, and `later()` answers
 * it once all areas are built. Only then is each started.
 */
export class Areas<Ground extends object, Services extends object, Awaited = unknown> {
  readonly services: Services;
  readonly #ground: Ground;
  readonly #joins: readonly ((all: Awaited) => void)[];
  readonly #starts: readonly (() => void)[];

  private constructor(
    ground: Ground,
    services: Services,
    joins: readonly ((all: Awaited) => void)[],
    starts: readonly (() => void)[],
  ) {
    this.#ground = ground;
    this.services = services;
    this.#joins = joins;
    this.#starts = starts;
  }

  static over<Ground extends object>(ground: Ground): Areas<Ground, object> {
    return new Areas(ground, {}, [], []);
  }

  with<Area extends object, Late = unknown>(
    create: (above: Ground & Services, later: () => Late) => Area & OnlyNew<Area, Ground & Services>,
    start: (all: Ground & Services & NoInfer<Area>) => void = () => {},
  ): Areas<Ground, Services & Area, Awaited & Late> {
    const above = { ...this.#ground, ...this.services };
    const { join, later } = awaited<Late>();
    const area = create(above, later);
    const begin = () => start({ ...above, ...area });
    return new Areas<Ground, Services & Area, Awaited & Late>(
      this.#ground,
      { ...this.services, ...area },
      [...this.#joins, join],
      [...this.#starts, begin],
    );
  }

  /** Adds areas that another kind of computer is put together from as well. */
  withAll<Group extends object, Late>(
    build: (above: Ground & Services) => Areas<object, Group, Late>,
  ): Areas<Ground, Services & Group, Awaited & Late> {
    const group = build({ ...this.#ground, ...this.services });
    return new Areas<Ground, Services & Group, Awaited & Late>(
      this.#ground,
      { ...this.services, ...group.services },
      [...this.#joins, ...group.#joins],
      [...this.#starts, ...group.#starts],
    );
  }

  /** Sets all areas going. They are handed their own `services`, and the compiler names what one awaits and none has. */
  start(all: Awaited): void {
    for (const join of this.#joins) join(all);
    for (const begin of this.#starts) begin();
  }
}

function awaited<Late>() {
  let built: { readonly all: Late } | undefined;
  return {
    join: (all: Late): void => {
      built = { all };
    },
    later: (): Late => {
      if (!built) throw new Error('Not all areas are built yet: call later() when the other area is needed.');
      return built.all;
    },
  };
}
