import { SearchX } from "lucide-react";
import { useDeferredValue, useState } from "react";
import type { Skill } from "@/api/skills";
import { Button, Card, Empty, FilterField, Section, Segmented, Select } from "@/kit";
import { type Filters, grouped, isFiltered, matching, noFilters } from "./listing";
import { type SkillActions, SkillCard, SkillRow } from "./SkillRows";
import { ORIGINS, originOf } from "./wording";

const GROUPED_FROM = 9;
const FIRST_ROWS = 40;
const MORE_ROWS = 200;

export function SkillList({ skills, actions }: { skills: Skill[]; actions: SkillActions }) {
  const [filters, setFilters] = useState(noFilters);
  const [most, setMost] = useState(FIRST_ROWS);
  const found = matching(skills, { ...filters, search: useDeferredValue(filters.search) });
  const left = found.length - most;

  function change(changes: Partial<Filters>) {
    setFilters({ ...filters, ...changes });
    setMost(FIRST_ROWS);
  }

  return (
    <>
      <FilterBar {...{ skills, filters, change }} embedded={actions.embedded} />
      {found.length === 0 && (
        <Card>
          <Empty
            icon={SearchX}
            title="No skill matches this search."
            action={<Button onClick={() => change(noFilters)}>Clear the search and filters</Button>}
          />
        </Card>
      )}
      {skills.length < GROUPED_FROM ? (
        <Card className="empty:hidden">
          {found.map((skill) => (
            <SkillCard key={skill.name} {...{ skill, actions }} />
          ))}
        </Card>
      ) : (
        grouped(found, most).map(({ title, count, skills }) => (
          <Section key={title} {...{ title, count }}>
            <Card>
              {skills.map((skill) => (
                <SkillRow key={skill.name} {...{ skill, actions }} />
              ))}
            </Card>
          </Section>
        ))
      )}
      {left > 0 && (
        <div className="flex flex-wrap items-center justify-between gap-2">
          <p className="text-xs text-faint tabular-nums">
            Showing {most} of {found.length}
            {isFiltered(filters) && ` matching · ${skills.length} installed`}
          </p>
          <Button size="small" onClick={() => setMost(most + MORE_ROWS)}>
            Show {Math.min(left, MORE_ROWS)} more
          </Button>
        </div>
      )}
    </>
  );
}

interface FilterBarProps {
  skills: Skill[];
  filters: Filters;
  change(changes: Partial<Filters>): void;
  embedded: boolean;
}

function FilterBar({ skills, filters, change, embedded }: FilterBarProps) {
  const on = skills.filter(({ enabled }) => enabled).length;
  const states = [
    { value: "all", label: "All", count: skills.length },
    { value: "on", label: "On", count: on },
    { value: "off", label: "Off", count: skills.length - on },
  ] as const;
  const origins = [...ORIGINS].flatMap(([value, label]) => {
    const count = skills.filter((skill) => originOf(skill) === value).length;
    return count > 0 || value === filters.origin ? [{ value, label: `${label} (${count})` }] : [];
  });
  return (
    <div className="flex flex-wrap items-center gap-2">
      <FilterField
        label={embedded ? "Search skills" : "Search skills — name, description, folder…"}
        shortcut={!embedded}
        value={filters.search}
        onChange={(search) => change({ search })}
        className="flex-1 @max-2xl:basis-full"
      />
      <Segmented<Filters["state"]>
        label="Show"
        options={states}
        value={filters.state}
        onChange={(state) => change({ state })}
      />
      {origins.length > 1 && (
        <Select
          label="Source"
          align="end"
          width={200}
          options={[{ value: "", label: "All sources" }, ...origins]}
          value={filters.origin}
          onChange={(origin) => change({ origin })}
        />
      )}
    </div>
  );
}
