import { useState } from "react";
import { Pager } from "@/kit";

/** One page of the items, and the pager for the others. A change of `filters` leads back to the first. */
export function usePaged<Item>(items: Item[], size: number, filters: string) {
  const [wanted, setWanted] = useState({ page: 1, filters });
  if (wanted.filters !== filters) setWanted({ page: 1, filters });

  const pages = Math.max(1, Math.ceil(items.length / size));
  const page = Math.min(wanted.page, pages);
  const before = (page - 1) * size;
  const shown = items.slice(before, before + size);
  const pager = pages > 1 && (
    <div className="flex items-center justify-between text-xs text-faint tabular-nums">
      {before + 1}–{before + shown.length} of {items.length}
      <Pager {...{ page, pages }} onChange={(page) => setWanted({ page, filters })} />
    </div>
  );
  return { shown, pager };
}
