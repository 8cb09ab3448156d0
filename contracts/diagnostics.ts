/**
 * Returns a function that writes a limited number of warnings. Each combination of code, session, command and job is
 * written once, and nothing more after `limit` different ones. Fields contain codes, identifiers and counts, never text
 * received from elsewhere.
 */
export function boundedDiagnostics(limit = 20): (code: string, fields?: Record<string, unknown>) => void {
  const seen = new Set<string>();
  return (code, fields = {}) => {
    const key = [code, fields.sessionId ?? '', fields.commandId ?? '', fields.jobId ?? ''].join(':');
    if (seen.size >= limit || seen.has(key)) return;
    seen.add(key);
    console.warn('[Orbanquel diagnostic]', { code, ...fields });
  };
}
