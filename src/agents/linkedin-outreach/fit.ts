// Limits the model's score: if a person lacks something that the user requires, they do not fit, however high
// the score is.

export interface IcpFitResult {
  /** 0 to 100. */
  score: number;
  reasoning: string;
  requiredEvidence: boolean;
  disqualifierMatched: boolean | string;
}

const LONGEST = 300;
const DISQUALIFIED = 39;
const UNPROVEN = 49;

/** Answers by which models mean "nothing matched". */
const NO_MATCH = /^\W*(none\b.*|no|false|null|n\/a)?\W*$/i;

export function enforceIcpFit(answer: Record<string, unknown>): IcpFitResult {
  const { disqualifierMatched: matched } = answer;
  const disqualifier =
    typeof matched === 'string' && !NO_MATCH.test(matched) ? matched.trim() : matched === true;
  const requiredEvidence = answer.requiredEvidence !== false;
  const max = disqualifier ? DISQUALIFIED : requiredEvidence ? 100 : UNPROVEN;
  const score = Math.min(Math.max(Number(answer.score) || 0, 0), max);
  const reasoning = typeof answer.reasoning === 'string' ? answer.reasoning.trim() : '';
  const isTold = requiredEvidence || /required (icp )?evidence/i.test(reasoning);
  return {
    score,
    requiredEvidence,
    disqualifierMatched: disqualifier,
    reasoning: (isTold ? reasoning : `Missing required ICP evidence. ${reasoning}`).slice(0, LONGEST),
  };
}
