import { useQuery } from "@tanstack/react-query";
import { billingQuery, walletQuery } from "@/api/account";
import { moneyIn } from "../numbers";
import { standingOf } from "./figures";

export function useStanding() {
  const billing = useQuery(billingQuery);
  const standing = standingOf(billing.data, useQuery(walletQuery).data);
  return { billing, standing, money: moneyIn(standing.currency) };
}
