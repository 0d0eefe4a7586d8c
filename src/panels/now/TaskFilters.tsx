/*
 * Draws the search field and the two rows of chips, without any state of its own. A change goes up
 * through a callback and comes back in `filter`, so the parent decides what the field holds. Keys
 * are caught on the surrounding element, which makes Escape and the down arrow work from the
 * field, the close button and the chips alike.
 */
import { nowPanelCloseSearch, nowPanelFind, nowPanelProjects, nowPanelTags } from '@ambrovex/contracts';
import { CloseGlyph, IconButton, SearchGlyph } from '@ambrovex/ui';
import type { KeyboardEvent, Ref } from 'react';
import { ChipRow } from './ChipRow.tsx';
import type { ProjectChip, TagChip } from './taskChips.ts';
import type { TaskFilter } from './taskFilter.ts';

export interface TaskFiltersProps {
  /**
   * The parent must hand back the query that `onQuery` gave it, or the field will not show what
   * was typed.
   */
  readonly filter: TaskFilter;
  readonly projects: readonly ProjectChip[];
  readonly tags: readonly TagChip[];
  readonly isOpen: boolean;
  readonly onQuery: (query: string) => void;
  readonly onProject: (id: string | null) => void;
  readonly onTag: (tag: string | null) => void;
  /** Hands the keyboard to the first row. */
  readonly onDown: () => void;
  readonly onEscape: () => void;
  /**
   * A click made by a key has a `detail` of 0, one made by the pointer has at least 1. The parent
   * needs the difference to know whether the keyboard wants a new place.
   */
  readonly onClose: (byKeyboard: boolean) => void;
  readonly ref: Ref<HTMLElement>;
}

/** The search with the projects and the tags to choose from. */
export function TaskFilters(props: TaskFiltersProps) {
  const { filter, projects, tags, isOpen, onQuery, onProject, onTag, onDown, onEscape, onClose, ref } = props;
  return (
    <search ref={ref} data-now-filters="" hidden={!isOpen} onKeyDown={pressed}>
      <div data-now-find="">
        <SearchGlyph size={14} />
        <input
          type="text"
          autoComplete="off"
          spellCheck={false}
          data-now-query=""
          data-now-nav="query"
          aria-label={nowPanelFind()}
          placeholder={nowPanelFind()}
          value={filter.query}
          onChange={({ currentTarget }) => onQuery(currentTarget.value)}
        />
        <IconButton
          label={nowPanelCloseSearch()}
          size="sm"
          data-now-close=""
          data-now-nav="close"
          onClick={({ detail }) => onClose(detail === 0)}
        >
          <CloseGlyph size={12} />
        </IconButton>
      </div>
      <ChipRow
        mark="projects"
        label={nowPanelProjects()}
        chips={projects.map(({ id, key }) => ({ id, name: key }))}
        chosen={filter.projectId}
        onChoose={onProject}
      />
      <ChipRow
        mark="tags"
        label={nowPanelTags()}
        chips={tags.map(({ tag, name, count }) => ({ id: tag, name, count }))}
        chosen={filter.tag ?? null}
        onChoose={onTag}
      />
    </search>
  );

  function pressed(event: KeyboardEvent) {
    const { key, altKey, ctrlKey, metaKey, shiftKey, nativeEvent } = event;
    // While an input method composes, Enter and Escape belong to it. Keys with a modifier are left
    // to other shortcuts.
    if (nativeEvent.isComposing || altKey || ctrlKey || metaKey || shiftKey) return;
    // Enter goes to the rows from the text field only. On a button it has to stay a click, or no
    // chip could be chosen by keyboard.
    if (key === 'Escape') onEscape();
    else if (key === 'ArrowDown' || (key === 'Enter' && event.target instanceof HTMLInputElement)) onDown();
    else return;
    // Reached only by keys that were handled here. The handlers further up must not act on the
    // same press a second time.
    event.preventDefault();
    event.stopPropagation();
  }
}
