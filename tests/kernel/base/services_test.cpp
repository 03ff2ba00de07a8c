/*
 * Exercises error trapping, message codes, option lookup, scoped settings and the pointer list.
 * Several tests change state that outlasts a single call, such as the pending interrupt and
 * QELresabs, and put it back before they end so that later tests start from the defaults.
 */
#include <gtest/gtest.h>

#include "kernel/base/messages/api.hpp"
#include "kernel/base/messages/base.hpp"
#include "kernel/base/options.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/base/version.hpp"
#include "kernel/base/void_list.hpp"

namespace qel {

TEST(Errors, InformationOutlivesTheTrapAndIsRaisedAgain) {
  outcome const first = trap_errors([] { sys_error(API_FAILED, new error_info); });
  outcome const second = trap_errors([&] { check_outcome(first); });
  EXPECT_STREQ(find_err_ident(second.error_number()), "API_FAILED");
  EXPECT_EQ(second.get_error_info(), first.get_error_info());
  // One use for each outcome: raising the error again shares the information rather than copying
  // it.
  EXPECT_EQ(first.get_error_info()->use_count(), 2);
}

TEST(Errors, ATrapDoesNotSwallowAnInterruption) {
  interrupt_orvo();
  EXPECT_THROW(trap_errors([] { ORVOExceptionCheck(); }), orvo_exception);
  // Otherwise the interruption would still be pending in the tests that follow.
  clear_interrupt();
}

TEST(Errors, ModulesOfOneNameHaveDistinctCodes) {
  message_list const rows[] = {{"FIRST", "first"}, {"SECOND", "second"}, {nullptr, nullptr}};
  message_module const a("twin", rows);
  message_module const b("twin", rows);
  EXPECT_GT(a.message_code(0), 0);
  EXPECT_FALSE(a.owns(b.message_code(0)));
  EXPECT_STREQ(find_err_mess(b.message_code(1)), "second");
}

TEST(Options, FullNameWinsOverAbbreviation) {
  option_header longer("sample#_one_more", 1);
  option_header shorter("sample_one", 2);
  // This text also abbreviates the longer name, which was declared first.
  EXPECT_EQ(find_option("sample_one"), &shorter);
  EXPECT_EQ(find_option("sample_o"), &longer);
  // It stops short of the `#`, so it is too short to abbreviate the longer name.
  EXPECT_EQ(find_option("sampl"), nullptr);
  EXPECT_EQ(shorter.value(), 0.0);
  EXPECT_EQ(trap_errors([&] { shorter.push("text"); }).error_number(), BASE_OPTION_TYPE);
}

TEST(Scopes, AreUndoneByAnError) {
  option_header option("scoped", -1);
  trap_errors([&] {
    option_scope pushed(option, 5);
    tolerance_scope loose(QELresabs, 0.1);
    orvo_version_span old(OrvoVersion(12, 0, 9));
    // A null version leaves the enclosing one in force, as the next check shows.
    orvo_version_span inherited(nullptr);
    EXPECT_TRUE(version_between({12, 0, 9}, {13, 0, 0}));
    sys_error(API_FAILED);
  });
  EXPECT_EQ(option.count(), -1);
  EXPECT_EQ(QELresabs, 1e-6);
  EXPECT_TRUE(version_at_least(17, 0, 0));
}

TEST(VoidList, NeverReusesASlot) {
  int a = 0;
  int b = 0;
  VOID_LIST list;
  for (int* entry : {&a, &b, &a}) list.add(entry);
  list.remove(&a);
  // The repeated `a` took no slot, so `a` and `b` had 0 and 1. Slot 0 stays vacant after the
  // removal, and `a` now gets 2.
  EXPECT_EQ(list.add(&a), 2);
  EXPECT_EQ(list.iteration_count(), 2);
  EXPECT_EQ(list.next(), &b);
}

}  // namespace qel
