import { type RefObject, useEffect, useRef, useState } from 'react';
import type { DocumentView } from '../canvas/canvas-view.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { isOfficeFormat } from '../shared/documents.ts';
import { useFileVersion } from '../shared/use-file-version.ts';
import { documentResourceUrl, type ReadingFailure } from './office/document-resource.ts';
import type { OfficePosition, OfficeViewerHandle } from './office/office-viewer.ts';
import { fetchOfficeBytes, officeFailure } from './office-file.ts';
import { openOfficeViewer } from './open-office-viewer.ts';

interface Opened {
  readonly key: string;
  readonly viewer?: OfficeViewerHandle;
  readonly failure?: ReadingFailure;
  readonly position: OfficePosition;
  readonly notes: string;
}

const NOWHERE: OfficePosition = { current: 0, total: 0 };

/**
 * Opens a view's file in a container once that has a size, and again for each version, refresh and language. The user
 * then stays on the same page or sheet.
 */
export function useOfficeViewer(
  view: DocumentView,
  active: boolean,
  refreshes: number,
  container: RefObject<HTMLElement | null>,
): Omit<Opened, 'key'> {
  const translation = useTranslation();
  const hasSize = useHasSize(container);
  const { id, format, revision } = view;
  const url = documentResourceUrl(view);
  const current = useFileVersion(url, active && !view.source);
  // A cited version never changes.
  const version = view.source ? '' : current;
  const key = [id, format, revision, url, version, refreshes, translation.language].join('\n');
  const [opened, setOpened] = useState<Opened>();
  const left = useRef<Place>({ url: '', position: NOWHERE, scroll: {} });

  useEffect(() => {
    const element = container.current;
    if (!hasSize || !element || version === undefined || !isOfficeFormat(format)) return;
    const end = new AbortController();
    let viewer: OfficeViewerHandle | undefined;
    let latest = NOWHERE;
    setOpened({ key, position: NOWHERE, notes: '' });
    const tell = (change: Partial<Opened>) => {
      if (!end.signal.aborted) setOpened((former) => ({ key, position: NOWHERE, notes: '', ...former, ...change }));
    };
    const onError = (cause: unknown) => tell({ failure: officeFailure(cause, translation) });
    // Each load gets its own element, so that late results of an earlier one don't show.
    const place = document.createElement('div');
    element.replaceChildren(place);
    fetchOfficeBytes(url, end.signal)
      .then((bytes) =>
        openOfficeViewer(format, place, bytes, {
          onError,
          onPosition(position) {
            latest = position;
            tell({ position });
          },
          onNotes: (notes) => tell({ notes }),
        }),
      )
      .then(async (handle) => {
        if (end.signal.aborted) return handle.destroy();
        viewer = handle;
        if (left.current.url === url) await returnTo(left.current, handle, place);
        tell({ viewer });
      })
      .catch(onError);
    return () => {
      end.abort();
      const { scrollTop, scrollLeft } = place.querySelector('.sheet-scroller') ?? {};
      if (viewer) left.current = { url, position: latest, scroll: { top: scrollTop, left: scrollLeft } };
      viewer?.destroy();
      place.remove();
    };
    // The key is the same for a file that is missing and one that isn't looked up yet.
  }, [key, version, hasSize, url, format, container, translation]);

  return opened?.key === key ? opened : { position: NOWHERE, notes: '' };
}

/** Where the user was in the former version of a file. */
interface Place {
  readonly url: string;
  readonly position: OfficePosition;
  /** Only sheets have this, because they have no pages. */
  readonly scroll: ScrollToOptions;
}

async function returnTo({ position, scroll }: Place, viewer: OfficeViewerHandle, place: HTMLElement): Promise<void> {
  const { current, label } = position;
  viewer.goToPage?.(current);
  viewer.goToSlide?.(current);
  try {
    if (label !== undefined) await viewer.goToSheet?.(label);
    place.querySelector('.sheet-scroller')?.scrollTo(scroll);
  } catch {
    // The sheet no longer exists.
  }
}

/** A tab that opened in the background has no size until it is first shown. */
function useHasSize(container: RefObject<HTMLElement | null>): boolean {
  const [hasSize, setHasSize] = useState(false);
  useEffect(() => {
    if (hasSize || !container.current) return;
    const sizes = new ResizeObserver(([entry]) => {
      if (entry && entry.contentRect.width > 0 && entry.contentRect.height > 0) setHasSize(true);
    });
    sizes.observe(container.current);
    return () => sizes.disconnect();
  }, [hasSize, container]);
  return hasSize;
}
