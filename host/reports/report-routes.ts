import { randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { asRecord } from '../../contracts/common.ts';
import { Failure } from '../../node/failure.ts';
import { encodedFilename } from '../http/encoded-filename.ts';
import { REPORT_PDF_MAX_HTML_BYTES } from '../http/request-body.ts';
import type { HttpServices, RouteHandler, ServerRouter } from '../http/router.ts';

const MEBIBYTE = 1024 * 1024;
const MAXIMUM_RENDERS = 2;
const MAXIMUM_TITLE_LENGTH = 300;
const MAXIMUM_PDF_BYTES = 32 * MEBIBYTE;
const MAXIMUM_DOWNLOADS = 8;
const MAXIMUM_DOWNLOAD_BYTES = 64 * MEBIBYTE;
const DOWNLOAD_LIFE_MS = 5 * 60 * 1000;

interface Report {
  pdf: Uint8Array;
  filename: string;
}

export interface ReportRouteServices {
  renderReportPdf(title: string, html: string): Promise<Uint8Array>;
}

/** Prints reports. The PDF is returned in the answer, or through a link that works once. */
export function registerReportRoutes(router: ServerRouter<ReportRouteServices>): void {
  const downloads = new ReportDownloads();
  let renders = 0;

  async function createPdf(req: IncomingMessage, services: HttpServices & ReportRouteServices): Promise<Report> {
    if (renders >= MAXIMUM_RENDERS) {
      req.resume();
      throw new Failure('PDF render capacity reached', { status: 503 });
    }
    renders += 1;
    try {
      const body = asRecord(await services.readBody(req));
      const title = typeof body?.title === 'string' ? body.title.trim().slice(0, MAXIMUM_TITLE_LENGTH) : '';
      const html = typeof body?.html === 'string' ? body.html : '';
      if (!title || !html) throw new Failure('title and html required', { status: 400 });
      if (Buffer.byteLength(html) > REPORT_PDF_MAX_HTML_BYTES) {
        throw new Failure('Rendered report is too large', { status: 413 });
      }
      const pdf = await services.renderReportPdf(title, html);
      if (pdf.length > MAXIMUM_PDF_BYTES) throw new Failure('Rendered PDF exceeds 32 MB', { status: 413 });
      return { pdf, filename: `${title.replace(/\.mdx?$/i, '') || 'report'}.pdf` };
    } finally {
      renders -= 1;
    }
  }

  /** Creates the PDF and passes it to `answer`. */
  function printing(
    answer: (res: ServerResponse, report: Report, services: HttpServices) => void,
  ): RouteHandler<ReportRouteServices> {
    return async ({ req, res, deps }) => {
      try {
        answer(res, await createPdf(req, deps), deps);
      } catch (error) {
        deps.json(res, deps.errorStatus(error), { error: deps.errorMessage(error) });
      }
    };
  }

  router.post('/api/reports/pdf', printing(sendPdf));
  router.post(
    '/api/reports/pdf/download',
    printing((res, report, { json }) => json(res, 200, { url: `/api/reports/pdf/download/${downloads.add(report)}` })),
  );
  router.get(/^\/api\/reports\/pdf\/download\/([0-9a-f-]+)$/, ({ res, params: [id = ''] }) => {
    const report = downloads.take(id);
    if (report) return sendPdf(res, report);
    res.writeHead(404);
    res.end();
  });
}

function sendPdf(res: ServerResponse, { pdf, filename }: Report): void {
  res.writeHead(200, {
    'Content-Type': 'application/pdf',
    'Content-Length': pdf.length,
    'Content-Disposition': `attachment; filename="report.pdf"; ${encodedFilename(filename)}`,
    'Cache-Control': 'no-store',
  });
  res.end(pdf);
}

/**
 * Printed reports that are waiting for their download, in the order in which they were printed. If there are too many,
 * the oldest is dropped.
 */
class ReportDownloads {
  private readonly waiting = new Map<string, Report & { timer: NodeJS.Timeout }>();

  add(report: Report): string {
    for (const id of this.waiting.keys()) {
      if (this.waiting.size < MAXIMUM_DOWNLOADS && this.bytes() + report.pdf.length <= MAXIMUM_DOWNLOAD_BYTES) break;
      this.take(id);
    }
    const id = randomUUID();
    const timer = setTimeout(() => this.take(id), DOWNLOAD_LIFE_MS);
    timer.unref();
    this.waiting.set(id, { ...report, timer });
    return id;
  }

  take(id: string): Report | undefined {
    const report = this.waiting.get(id);
    clearTimeout(report?.timer);
    this.waiting.delete(id);
    return report;
  }

  private bytes(): number {
    return [...this.waiting.values()].reduce((total, { pdf }) => total + pdf.length, 0);
  }
}
