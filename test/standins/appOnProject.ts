/**
 * The text of a program that runs the app in a data folder, with a signed-in account and one project, for tests to kill.
 * `begin` is what it does then with the home's `services` and the project's `repo`.
 */
export function appOnProject(folder: string, project: string, begin: string): string {
  const here = (file: string) => JSON.stringify(import.meta.resolve(`./${file}.ts`));
  return `
    import { TalkingHome } from ${here('talkingHome')};
    import { Vendors } from ${here('vendors')};
    const vendors = await Vendors.start({ after() {} });
    vendors.accounts.set('key-harbour', { left: [90] });
    const home = await TalkingHome.start(${JSON.stringify(folder)});
    const { services } = home.core;
    await home.until(() => services.accounts.modelsOf('Harbour').length > 0);
    const { repo } = await services.repoRegistry.setup({ kind: 'adopt', path: ${JSON.stringify(project)} });
    ${begin}`;
}
