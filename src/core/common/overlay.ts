/**
 * The object with some of its members answered in its place. Every other member is the object's own, and its
 * functions run on the object itself, so that private fields work.
 */
export function overlay<Target extends object>(target: Target, members: Partial<Target>): Target {
  return new Proxy(target, {
    get(_, name) {
      const own = Object.hasOwn(members, name);
      const value: unknown = Reflect.get(own ? members : target, name);
      return typeof value === 'function' && !own ? value.bind(target) : value;
    },
  });
}
