/**
 * The public page with the installers of every release: the desktop application reads the latest version there, and the
 * workbench links to it. A publisher puts the page's own address here.
 */
export const WEBSITE_URL = 'https://orbanquel.example/download';
