import { useEffect, useState } from 'react';
import type { PluginSection } from '../../panels/host/pluginHost.ts';

/** The sections of plugins that Settings has now. One that is asked whether it is offered shows once it has said so. */
export function useOfferedSections(sections: readonly PluginSection[]): readonly PluginSection[] {
  const [enabled, setEnabled] = useState<ReadonlySet<string>>(new Set());
  useEffect(() => {
    let isCurrent = true;
    setEnabled(new Set());
    for (const { id, enabled: ask } of sections) {
      if (!ask) continue;
      const answer = Promise.resolve().then(ask);
      answer.then(
        (isOffered) => {
          if (isCurrent && isOffered) setEnabled((others) => new Set([...others, id]));
        },
        (error: unknown) =>
          console.warn(`[settings] The section ${id} can't say whether it is offered:`, error),
      );
    }
    return () => {
      isCurrent = false;
    };
  }, [sections]);
  return orderSettingsSections(sections).filter(({ id, enabled: ask }) => !ask || enabled.has(id));
}

/** By their names, whichever plugin came first. */
function orderSettingsSections(sections: readonly PluginSection[]): readonly PluginSection[] {
  return sections.toSorted((one, other) => one.label.localeCompare(other.label));
}
