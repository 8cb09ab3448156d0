/**
 * Markdown of the agent and the user as HTML. The whole text is escaped before any markup is added, so no element of
 * the result comes from the text itself.
 */
/** Evidence id to the number under which a message cites its source. */
export type CitationNumbers = ReadonlyMap<string, number>;
/** The address to load for an image as it is written, or nothing. */
export type ImageResolver = (target: string) => string | undefined;
/** Link targets of old histories, each with the address that serves the file today. */
export type ResourceLinks = Readonly<Record<string, string>>;
export declare function renderMarkdown(
  markdown: string | undefined,
  numbers?: CitationNumbers,
  resolveImage?: ImageResolver,
  language?: string,
  links?: ResourceLinks,
): string;
export declare function escapeHtml(text: string): string;
/** Earlier versions served files without asking to whom they belong; addresses of theirs must not be called again. */
export declare function isLegacyResourceLink(address: string): boolean;
export declare function isSafeLinkTarget(address: string, isImage?: boolean): boolean;
