// Style files are imported without a value: the bundler collects them in the page's stylesheet.
declare module '*.css';
