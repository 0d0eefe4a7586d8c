const NOT_TYPED_INTO = [
  'checkbox',
  'radio',
  'range',
  'button',
  'submit',
  'reset',
  'image',
  'color',
  'file',
  'hidden',
].map((type) => `[type="${type}" i]`);

/** Whatever takes typed text, or a key that is being recorded. */
export const TYPING_CONTROL_SELECTOR = [
  'textarea',
  'select',
  '[role="textbox"]',
  '[data-keyboard-typing]',
  '[data-keyboard-recorder]',
  `input:not(${NOT_TYPED_INTO.join(', ')})`,
].join(', ');
