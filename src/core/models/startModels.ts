import type { AccountReader } from '../accounts/accountReader.ts';
import type { ModelNews } from './modelNews.ts';

export interface StartedModels {
  readonly accounts: Pick<AccountReader<unknown>, 'onChange'>;
  readonly modelNews: Pick<ModelNews, 'follow'>;
  readonly closing: AsyncDisposableStack;
}

/** Has new models placed before anybody else hears of the change that brought them. */
export function startModels({ accounts, modelNews, closing }: StartedModels): void {
  modelNews.follow();
  closing.defer(accounts.onChange(() => modelNews.follow()));
}
