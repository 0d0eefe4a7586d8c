/** Where the Linux package puts the program. Only root writes there. */
export const INSTALLED = '/usr/lib/ambrovex';
/** Starts the installed app, once no other version is being put in its place. */
export const LAUNCHER = '/usr/bin/ambrovex';
/** Written last by each installation: it names the build that is there. */
export const INSTALLED_STAMP = `${INSTALLED}/installed`;
/** Installs the next version. The policy of polkit names it too. */
export const INSTALL_HELPER = `${INSTALLED}/install-update`;
/** There while an installation is under way, with the number of the process that does it. */
export const INSTALLING_MARK = '/run/ambrovex-installing';
