/*
 * Shows a project's tags as buttons and opens one form for adding, editing or removing them. Every
 * change takes the same path: it is sent, the parent reads the project again, and only then does
 * the form close. The tags themselves come from the project prop, so no copy of the list is kept
 * here. Changes that give a tag a new meaning also make TagCheck offer a look at older tasks.
 * Suggestions take another way: they are asked for with a message in the conversation.
 */
import { type FormEvent, useState } from 'react';
import {
  designCancel,
  designRemove,
  designSave,
  settingsProjectsTag,
  settingsProjectsTagAdd,
  settingsProjectsTagDescription,
  settingsProjectsTagNameMissing,
  settingsProjectsTags,
  settingsProjectsTagsLine,
  settingsProjectsTagsSuggest,
  settingsProjectsTagsSuggestAsk,
  settingsProjectsTagsSuggested,
  settingsProjectsTasks,
} from '../../../../shared/i18n/messages.ts';
import type { ProjectTagChange, ProjectTagView } from '../../../../shared/records/projectTags.ts';
import type { ProjectView } from '../../../../shared/records/repo.ts';
import { failureWords } from '../../common/failureWords.ts';
import { Button, PlusGlyph, TextField } from '../../design/index.ts';
import { closingOnEscape } from '../../settingRows/closingOnEscape.ts';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { TagCheck } from './TagCheck.tsx';

export interface ProjectTagsProps {
  readonly project: ProjectView;
  /**
   * Awaited after each change; a failure in it is shown like a failure of the change itself.
   */
  readonly onChanged: () => Promise<unknown>;
}

/** The tags that a project's tasks can carry. */
export function ProjectTags({ project, onChanged }: ProjectTagsProps) {
  const { tags } = project;
  // One state for three cases: null is closed, "new" an empty form, and a tag the form for that
  // tag. So there can't be two forms at once.
  const [open, setOpen] = useState<ProjectTagView | 'new' | null>(null);
  const [error, setError] = useState<string | null>(null);
  // Name of the tag that made the check worth offering. Adding "bug" sets it, removing "bug"
  // withdraws the offer, and removing "docs" leaves it alone. An edit counts only when the answer
  // says that the tag was described.
  const [offered, setOffered] = useState<string | null>(null);
  // Stays set after a successful request, which keeps the button disabled and the line changed for
  // as long as this is mounted.
  const [isAsked, setAsked] = useState(false);
  // Sends one change and follows up on it. A failure leaves the form open with its text, so the
  // person can correct it and try again.
  const change = async (wanted: ProjectTagChange) => {
    setError(null);
    try {
      const { done } = await ambrovex.projects.tags(wanted);
      // Comes before the form closes, so that the new list is asked for while the form is still
      // there and a failed reading keeps it open.
      await onChanged();
      setOpen(null);
      // Only a tag that now means something else is worth another look at old tasks.
      if (done.op === 'add' || done.described) setOffered(done.name);
      else if (done.op === 'remove' && done.name === offered) setOffered(null);
    } catch (problem) {
      setError(failureWords(problem));
    }
  };
  // Marked as asked before the message is sent, so a second press can't send it twice. Only a
  // failure takes the mark back and frees the button.
  const suggest = async () => {
    setError(null);
    setAsked(true);
    const text = settingsProjectsTagsSuggestAsk({ project: project.name });
    try {
      // The text is what the conversation gets to read, and the project id beside it tells which
      // project the suggestions are for.
      await ambrovex.conversation.send({ text, suggestTags: project.id });
    } catch (problem) {
      setAsked(false);
      setError(failureWords(problem));
    }
  };
  // Takes the error along, since it may be about a name that was missing in the form being closed.
  const close = () => {
    setOpen(null);
    setError(null);
  };
  // Undefined for a new tag and for no form at all; open tells these two apart. It decides between
  // add and edit and whether there is anything to remove.
  const chosen = open === 'new' ? undefined : (open ?? undefined);
  // Pressing the button of the open tag closes its form. The form is keyed by tag id, or "new", so
  // going from one tag to another mounts a fresh one with that tag's text. TagCheck needs at least
  // one tag to be there, and closing it withdraws the offer.
  return (
    <SettingGroup title={settingsProjectsTasks()}>
      <SettingRow
        name="tags"
        title={settingsProjectsTags()}
        line={isAsked ? settingsProjectsTagsSuggested() : settingsProjectsTagsLine()}
        error={error}
        below={
          (open !== null || tags.length > 0) && (
            <>
              {tags.length > 0 && (
                <div className="projects-tags">
                  {tags.map((tag) => (
                    <Button
                      key={tag.id}
                      size="sm"
                      title={tag.description}
                      aria-expanded={tag.id === chosen?.id}
                      onClick={() => setOpen(tag.id === chosen?.id ? null : tag)}
                    >
                      {tag.name}
                    </Button>
                  ))}
                </div>
              )}
              {open !== null && (
                <TagForm
                  key={chosen?.id ?? 'new'}
                  tag={chosen}
                  onMissing={() => setError(settingsProjectsTagNameMissing())}
                  onSave={(fields) =>
                    change({
                      projectId: project.id,
                      ...fields,
                      ...(chosen ? { op: 'edit', tagId: chosen.id } : { op: 'add' }),
                    })
                  }
                  onRemove={
                    chosen && (() => change({ op: 'remove', projectId: project.id, tagId: chosen.id }))
                  }
                  onClose={close}
                />
              )}
            </>
          )
        }
      >
        <Button size="sm" variant="ghost" disabled={isAsked} onClick={() => void suggest()}>
          {settingsProjectsTagsSuggest()}
        </Button>
        <Button size="sm" onClick={() => setOpen('new')}>
          <PlusGlyph size={12} />
          {settingsProjectsTagAdd()}
        </Button>
      </SettingRow>
      {tags.length > 0 && (
        <TagCheck
          key={project.id}
          projectId={project.id}
          isOffered={offered !== null}
          onClose={() => setOffered(null)}
        />
      )}
    </SettingGroup>
  );
}

interface TagFormProps {
  readonly tag: ProjectTagView | undefined;
  /**
   * Called instead of onSave when the name is blank; the parent owns the error line and puts the
   * words there.
   */
  readonly onMissing: () => void;
  /**
   * Both fields arrive trimmed, and the name has something in it. The description may be empty.
   */
  readonly onSave: (fields: { readonly name: string; readonly description: string }) => Promise<void>;
  /**
   * Undefined for a tag that doesn't exist yet, which hides the remove button.
   */
  readonly onRemove: (() => Promise<void>) | undefined;
  readonly onClose: () => void;
}

function TagForm({ tag, onMissing, onSave, onRemove, onClose }: TagFormProps) {
  // Read from the tag once, on mount. Filling the form for another tag therefore relies on the key
  // that the parent gives it.
  const [name, setName] = useState(tag?.name ?? '');
  const [description, setDescription] = useState(tag?.description ?? '');
  // Checks the name here and not with a disabled button, so pressing save without one gets an
  // explanation. The promise isn't awaited: the parent catches failures and closes the form
  // itself.
  const save = (event: FormEvent) => {
    event.preventDefault();
    if (name.trim() === '') onMissing();
    else void onSave({ name: name.trim(), description: description.trim() });
  };
  // The key handler sits on the form, so Escape is heard from either field and from the buttons,
  // and it closes just as cancel does.
  return (
    <form className="projects-tag-form" onSubmit={save} onKeyDown={closingOnEscape(onClose)}>
      <TextField
        autoFocus
        aria-label={settingsProjectsTag()}
        placeholder={settingsProjectsTag()}
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
      <TextField
        aria-label={settingsProjectsTagDescription()}
        placeholder={settingsProjectsTagDescription()}
        value={description}
        onChange={({ target }) => setDescription(target.value)}
      />
      <div className="projects-buttons">
        <Button type="submit" variant="primary">
          {designSave()}
        </Button>
        {onRemove && (
          <Button danger onClick={() => void onRemove()}>
            {designRemove()}
          </Button>
        )}
        <Button variant="ghost" onClick={onClose}>
          {designCancel()}
        </Button>
      </div>
    </form>
  );
}
