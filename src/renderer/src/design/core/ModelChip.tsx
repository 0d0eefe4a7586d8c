import './ModelChip.css';

export interface ModelChipProps {
  readonly label: string;
  /** The share of the row that a long name may take before it wraps; the whole row when left out. */
  readonly maxWidth?: string;
}

/** The model that something runs on. It keeps its width: what stands beside it gives way. */
export function ModelChip({ label, maxWidth = '100%' }: ModelChipProps) {
  return (
    <span className="kit-model-chip" data-model-chip style={{ maxWidth }}>
      {label}
    </span>
  );
}
