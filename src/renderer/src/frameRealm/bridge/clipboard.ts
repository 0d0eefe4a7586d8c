const { apply } = Reflect;
const { execCommand } = Document.prototype;

/**
 * Keeps scripts from putting something else in the person's clipboard after any click. What edits a field still works.
 * It calls nothing that a script could have replaced since.
 */
Document.prototype.execCommand = function (command, showUi, value) {
  const isEdit = command === 'insertText' || command === 'delete' || command === 'forwardDelete';
  return isEdit && apply(execCommand, this, [command, showUi, value]);
};
