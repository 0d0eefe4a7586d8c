/*
 * Answers the usage requests by passing each query to the record reader, and adds to the summary's
 * models the names that a person reads. Nothing is caught here, so a read that rejects fails its
 * request.
 */
import { usageCustomApi } from '../../shared/i18n/messages.ts';
import { isCustomApiProvider, providerOf } from '../../shared/providers.ts';
import { handlers } from '../dispatcher/handlers.ts';
import type { RecordReader } from './recordReader.ts';

export function usageHandlers(reader: RecordReader) {
  return handlers({
    'amx:usage:summary': async (query) => {
      const summary = await reader.usageSummary(query);
      // The reader's process knows providers by their ids alone, and not the person's language.
      const models = summary.models.map((model) => ({
        ...model,
        providerName: providerName(model.provider),
      }));
      return { ...summary, models };
    },
    'amx:usage:tasks': (query) => reader.usageTasks(query),
    'amx:usage:task-costs': (query) => reader.usageTaskCosts(query),
  });
}

/**
 * Custom providers are told apart first and share one translated name. An id that no provider is
 * known by stands as its own name.
 */
function providerName(providerId: string): string {
  if (isCustomApiProvider(providerId)) return usageCustomApi();
  return providerOf(providerId)?.name ?? providerId;
}
