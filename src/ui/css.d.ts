/** The build gathers the style sheets that the entry names into one file. */
declare module '*.css';
