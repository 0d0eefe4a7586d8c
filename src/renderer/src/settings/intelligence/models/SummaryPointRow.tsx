/*
 * Lets the person choose when a long conversation is summarised: automatically, by the model, or
 * past a number of tokens. The setting travels through the select as text: String and optionsOf
 * turn the saved point into option values, and choiceValue turns the picked text back into a point
 * before it is saved.
 */
import { formatList, formatNumber } from '../../../../../shared/i18n/language.ts';
import {
  settingsSummaryPoint,
  settingsSummaryPointAutomatic,
  settingsSummaryPointLine,
  settingsSummaryPointModel,
  settingsSummaryPointPast,
  settingsSummaryPointPastAny,
} from '../../../../../shared/i18n/messages.ts';
import {
  type SummaryPoint,
  type SummaryPointView,
  summaryPointSchema,
} from '../../../../../shared/records/summaryPoint.ts';
import { SettingRow } from '../../../settingRows/SettingRow.tsx';
import { type SelectOption, SettingSelect } from '../../../settingRows/SettingSelect.tsx';
import { useSettingSave } from '../../../settingRows/useSettingSave.ts';

/** When a long conversation is summarised. */
export function SummaryPointRow() {
  // The options name models, so the setting is read again whenever the models change.
  const { value, error, saving, save } = useSettingSave(ambrovex.settings.getSummaryPoint, {
    follow: ({ refresh }) => ambrovex.models.onChanged(() => void refresh()),
  });
  return (
    <SettingRow
      name="summary-point"
      title={settingsSummaryPoint()}
      line={settingsSummaryPointLine()}
      error={error}
    >
      {value && (
        <SettingSelect
          label={settingsSummaryPoint()}
          value={String(value.point)}
          options={optionsOf(value)}
          disabled={saving}
          onChange={(text) => {
            // Text that the schema refuses gives undefined, and then nothing is saved.
            const point = choiceValue(text);
            if (point !== undefined) void save(() => ambrovex.settings.setSummaryPoint(point));
          }}
        />
      )}
    </SettingRow>
  );
}

/** What an option's text stands for: digits alone are a number of tokens, anything else a word. */
export function choiceValue(text: string): SummaryPoint | undefined {
  // "200000" is parsed as the number 200000, while "automatic" goes to the schema as it is. A
  // failed safeParse has no data, which gives the undefined that the caller tests for.
  return summaryPointSchema.safeParse(/^\d+$/.test(text) ? Number(text) : text).data;
}

function optionsOf({ point, steps }: SummaryPointView): readonly SelectOption<string>[] {
  // Models with the same length share one option: two steps at 200000 tokens become one entry that
  // names both.
  const byLength = Map.groupBy(steps, ({ tokens }) => tokens);
  // A saved number that no step has gets a group without models. Without it the select would have
  // no option equal to its value.
  if (typeof point === 'number' && !byLength.has(point)) byLength.set(point, []);
  // Compares as numbers, since the default sort compares text and would put 1000000 before 200000.
  const past = [...byLength].toSorted(([one], [other]) => one - other);
  return [
    { value: 'automatic', label: settingsSummaryPointAutomatic() },
    { value: 'model', label: settingsSummaryPointModel() },
    ...past.map(([length, models]) => {
      // The label carries the formatted number, but the value stays plain digits, as choiceValue
      // takes only those for a number.
      const tokens = formatNumber(length);
      const name = formatList(models.map((model) => model.name));
      return {
        value: String(length),
        label: name ? settingsSummaryPointPast({ name, tokens }) : settingsSummaryPointPastAny({ tokens }),
      };
    }),
  ];
}
