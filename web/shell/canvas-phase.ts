/*
 * A change of the input sets a transitional phase during render, and an effect then completes it,
 * on the next animation frame for opening or after a fixed time for closing.
 */
import { useEffect, useState } from 'react';

type CanvasPhase = 'closed' | 'opening' | 'open' | 'closing';

const CLOSING_MS = 400;

/** Turns the canvas's open state into the phases of its opening and closing animation. */
export function useCanvasPhase(isOpen: boolean): CanvasPhase {
  const [phase, setPhase] = useState<CanvasPhase>(isOpen ? 'open' : 'closed');
  const [wasOpen, setWasOpen] = useState(isOpen);
  if (wasOpen !== isOpen) {
    setWasOpen(isOpen);
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) setPhase(isOpen ? 'open' : 'closed');
    else setPhase(isOpen ? 'opening' : 'closing');
  }

  useEffect(() => {
    if (phase === 'opening') {
      const frame = requestAnimationFrame(() => setPhase('open'));
      return () => cancelAnimationFrame(frame);
    }
    if (phase === 'closing') {
      const timer = setTimeout(() => setPhase('closed'), CLOSING_MS);
      // If the canvas is opened again within the 400 ms, this cleanup stops the old timer from
      // closing it.
      return () => clearTimeout(timer);
    }
    return undefined;
  }, [phase]);

  return phase;
}
