import { hear } from './channel.ts';

const colors = new CSSStyleSheet();
document.adoptedStyleSheets.push(colors);

hear('theme', ({ theme, colors: rule = '' }) => {
  document.documentElement.dataset.theme = theme;
  document.body.dataset.theme = theme;
  colors.replaceSync(rule);
});

hear('width', ({ width }) => {
  document.documentElement.dataset.width = width;
});
