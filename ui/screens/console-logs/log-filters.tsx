import { useId } from 'react';
import { ALL } from './log-query';

export interface LogFiltersProps {
  levelFilter: string;
  setLevelFilter(level: string): void;
  processFilter: string;
  setProcessFilter(process: string): void;
  searchText: string;
  setSearchText(text: string): void;
}

const LABELS_BY_LEVEL = {
  [ALL]: 'All Levels',
  error: 'Error',
  warn: 'Warning',
  info: 'Info',
  log: 'Log',
  debug: 'Debug',
};
const LABELS_BY_PROCESS = { [ALL]: 'All Processes', host: 'Host', ui: 'UI' };
const LABEL_CLASSES = 'form-label small text-body-secondary mb-1';

export function LogFilters(props: LogFiltersProps) {
  const searchId = useId();
  return (
    <search className="px-3 pt-2 pb-3 border-bottom">
      <div className="row g-2">
        <Choice
          label="Level"
          labelsByValue={LABELS_BY_LEVEL}
          value={props.levelFilter}
          onChoose={props.setLevelFilter}
        />
        <Choice
          label="Process"
          labelsByValue={LABELS_BY_PROCESS}
          value={props.processFilter}
          onChoose={props.setProcessFilter}
        />
        <div className="col-12 col-md">
          <label className={LABEL_CLASSES} htmlFor={searchId}>
            Search
          </label>
          <input
            id={searchId}
            type="search"
            className="form-control form-control-sm"
            placeholder="Search log messages..."
            autoComplete="off"
            spellCheck={false}
            value={props.searchText}
            onChange={(event) => props.setSearchText(event.target.value)}
          />
        </div>
      </div>
    </search>
  );
}

interface ChoiceProps {
  label: string;
  labelsByValue: Record<string, string>;
  value: string;
  onChoose(value: string): void;
}

function Choice({ label, labelsByValue, value, onChoose }: ChoiceProps) {
  const id = useId();
  return (
    <div className="col-6 col-md-3 col-xl-2">
      <label className={LABEL_CLASSES} htmlFor={id}>
        {label}
      </label>
      <select
        id={id}
        className="form-select form-select-sm"
        value={value}
        onChange={(event) => onChoose(event.target.value)}
      >
        {Object.entries(labelsByValue).map(([choice, text]) => (
          <option key={choice} value={choice}>
            {text}
          </option>
        ))}
      </select>
    </div>
  );
}
