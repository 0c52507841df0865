// Styles are imported for their effect: the bundler gathers them in the page's stylesheet.
declare module '*.css';
