import {type ReactNode, useEffect, useRef, useState} from "react";

const ROWS_PER_BLOCK = 10;

interface WindowedRowsProps {
  readonly count: number;
  /** The usual height of a row in pixels. Rows may be taller. */
  readonly rowHeight: number;
  /** This row is always mounted, so that it can be scrolled to and announced. */
  readonly activeIndex: number;
  readonly renderRow: (index: number) => ReactNode;
}

/** Mounts only the rows near the viewport of its parent element, which must be the scroll container. */
export function WindowedRows({count, rowHeight, activeIndex, renderRow}: WindowedRowsProps) {
  const starts = Array.from(
    {length: Math.ceil(count / ROWS_PER_BLOCK)},
    (_, block) => block * ROWS_PER_BLOCK,
  );
  return starts.map(start => {
    const length = Math.min(ROWS_PER_BLOCK, count - start);
    return (
      <Block
        key={start}
        height={length * rowHeight}
        isRequired={activeIndex >= start && activeIndex < start + length}
        renderRows={() => Array.from({length}, (_, offset) => renderRow(start + offset))}
      />
    );
  });
}

interface BlockProps {
  readonly height: number;
  readonly isRequired: boolean;
  readonly renderRows: () => ReactNode;
}

function Block({height, isRequired, renderRows}: BlockProps) {
  const element = useRef<HTMLDivElement>(null);
  const [isNear, setNear] = useState(false);
  useEffect(() => {
    const block = element.current;
    if (!block) return;
    const observer = new IntersectionObserver(entries => setNear(entries.at(-1)?.isIntersecting ?? false), {
      root: block.parentElement,
      rootMargin: "100% 0px",
    });
    observer.observe(block);
    return () => observer.disconnect();
  }, []);
  return (
    <div ref={element} style={{minHeight: height}}>
      {(isNear || isRequired) && renderRows()}
    </div>
  );
}
