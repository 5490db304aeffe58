import { group, onOff } from "../elements.js";

const choice = "wyf.rum.optOut"; // in the page's storage; the program hears of every change

const hasCollector = async () => {
  const config = await fetch("config.json");
  return config.json().then(
    ({ rum }) => rum?.enabled === true,
    () => false, // there is no such file
  );
};

export const asks = {
  collector: hasCollector,
  wanted: async () => localStorage.getItem(choice) !== "1",
};

const want = (isWanted) => (isWanted ? localStorage.removeItem(choice) : localStorage.setItem(choice, "1"));

const about = "It says where Tessel failed, and nothing that you or your agent wrote.";

export const show = ({ collector, wanted }) =>
  collector.value && group("When Tessel crashes", onOff("Send a crash report", about, wanted.value, want));
