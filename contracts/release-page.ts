/**
 * The public page with the installers of every release. The desktop application reads the latest version from it, and
 * the workbench links to it. Publishers enter the address of their own page here.
 */
export const WEBSITE_URL = 'https://orbanquel.example/download';
