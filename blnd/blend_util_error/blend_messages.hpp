// The error codes of blending: BL_ for standard blending, TVX_ for the extended interface and entity-entity blends.
//
// A code is a row of its message module and converts to the int that `sys_error` and `outcome` deal in.
#pragma once

#include "kernel/base/message_module.hpp"

namespace qel {

// Both modules are only declared here. They need external linkage because each serves below as a
// template argument by reference, which takes an object with static storage and not a value.
extern message_module qeltovmix_blending_errmod;
extern message_module qeltovmix_tvx_errmod;

// The module is part of the type, so a row carries no pointer to it and the two families are
// distinct types: row 0 of one module cannot be assigned to a variable meant for the other. Once
// converted they are plain ints, and that protection is gone.
template <message_module const& Module>
struct message_row {
  // Position within the module, not the error code itself. Pass the whole constant where a code is
  // wanted; passing this member would hand over a bare index such as 5 that no longer says which
  // module it belongs to.
  int row;
  // The module is asked at each conversion, not when a constant is defined, so the constants can
  // be constexpr although the codes are known only at run time. It follows that a code cannot
  // serve as a case label or initialise a constexpr int; compare with == instead. Note that `auto`
  // keeps the row type, so the lookup is then put off until an int is needed.
  operator int() const { return Module.message_code(row); }
};

using blend_message = message_row<qeltovmix_blending_errmod>;
using tvx_message = message_row<qeltovmix_tvx_errmod>;

// Rows of the first module run from 0 to 112 without a gap or a repeat. The number is all that
// ties a name to its message, so inserting a row in the middle means shifting every later number
// here and in the module together; adding at the end leaves existing rows alone.
inline constexpr blend_message BL_BAD_INTERCEPT{0};
inline constexpr blend_message BL_BAD_REVERSE{1};
inline constexpr blend_message BL_BAD_SPINE{2};
inline constexpr blend_message BL_BAD_VBL_BNDRY{3};
inline constexpr blend_message BL_BAD_ZERO_BL_ED{4};
inline constexpr blend_message BL_BLEND_TOO_BIG{5};
inline constexpr blend_message BL_ILLEGAL_SPINE_FOR_EF{6};
inline constexpr blend_message BL_NARROW_SUPPORT{7};
inline constexpr blend_message BL_CANNOT_REORDER{8};
inline constexpr blend_message BL_CAP_COMPLEX{9};
inline constexpr blend_message BL_CHAMF_ERR{10};
inline constexpr blend_message BL_CHAMFER_NOT_IMPL{11};
inline constexpr blend_message BL_CHAMFER_TOO_BIG{12};
inline constexpr blend_message BL_CHAMF_SPRING_ERR{13};
inline constexpr blend_message BL_CHAMF_EDGE_ERR{14};
inline constexpr blend_message BL_CHAMF_VRTX_IN_PLANE{15};
inline constexpr blend_message BL_CHAMF_CUT_VOID{16};
inline constexpr blend_message BL_CHAMF_CUT_BODY{17};
inline constexpr blend_message BL_CHAMF_3PTS_ALIGNED{18};
inline constexpr blend_message BL_CHAMF_BAD_GRAPH{19};
inline constexpr blend_message BL_CHAMF_NO_GOOD_EDGES{20};
inline constexpr blend_message BL_CHAMF_ZERO_OFFSET{21};
// The names are only roughly alphabetical: this one stands among the CHAMF and CI rows. Go by the
// number when looking for a row, not by where the name would sort.
inline constexpr blend_message BL_NO_FACES_OR_BODY{22};
inline constexpr blend_message BL_CI_NOT_FINITE{23};
inline constexpr blend_message BL_CURVES_DIFFER{24};
inline constexpr blend_message BL_CUSP_GEOM_TOO_CMPLX{25};
inline constexpr blend_message BL_EMPTY_INT_GRAPH{26};
inline constexpr blend_message BL_EMPTY_SEQUENCE{27};
inline constexpr blend_message BL_EMPTY_SHEET{28};
inline constexpr blend_message BL_END_TOO_CMPLX{29};
inline constexpr blend_message BL_FACES_NOT_SET{30};
inline constexpr blend_message BL_FOUR_ED_MXD{31};
inline constexpr blend_message BL_SMOOTH_LATERAL{32};
inline constexpr blend_message BL_GEOM_TOO_CMPLX{33};
inline constexpr blend_message BL_INCONS_SHEET{34};
inline constexpr blend_message BL_INT_OFF_CURVE{35};
inline constexpr blend_message BL_MITRE_AWRY{36};
inline constexpr blend_message BL_MITRE_TOO_CMPLX{37};
inline constexpr blend_message BL_NO_CAP{38};
inline constexpr blend_message BL_NO_CAP_EXTN{39};
inline constexpr blend_message BL_NO_CLEAN_INT{40};
inline constexpr blend_message BL_NO_CUTS_MIXED{41};
inline constexpr blend_message BL_NO_FACE_AT_VERT{42};
inline constexpr blend_message BL_NO_INIT{43};
inline constexpr blend_message BL_NO_MATE{44};
inline constexpr blend_message BL_NO_MITRE_MIXED{45};
inline constexpr blend_message BL_NO_PIPES{46};
inline constexpr blend_message BL_NO_PROJ_CUR{47};
inline constexpr blend_message BL_NO_SHEET_SURF{48};
inline constexpr blend_message BL_NO_SPR_CUR_INT{49};
inline constexpr blend_message BL_NO_VTX_GEOM{50};
inline constexpr blend_message BL_NO_X_CURVE{51};
inline constexpr blend_message BL_NON_EDVERT{52};
inline constexpr blend_message BL_NON_MAN_EDVERT{53};
inline constexpr blend_message BL_NON_U_CVXTY{54};
inline constexpr blend_message BL_SMOOTH_EDGE{55};
inline constexpr blend_message BL_NOT_IMPLEM{56};
inline constexpr blend_message BL_NOT_SINGLE_SOLID{57};
inline constexpr blend_message BL_OBLIQUECRVS_NOT_SAVED{58};
inline constexpr blend_message BL_ON_PROP_EDGE{59};
inline constexpr blend_message BL_ON_SH_BNDRY{60};
inline constexpr blend_message BL_OWNER_NOT_EDGE{61};
inline constexpr blend_message BL_POINT_CUR{62};
inline constexpr blend_message BL_POINT_CUR_SURF{63};
inline constexpr blend_message BL_SETBACK_MISSING{64};
inline constexpr blend_message BL_SETBACK_TOO_LARGE{65};
inline constexpr blend_message BL_STOP_CMPLX{66};
inline constexpr blend_message BL_STOPS_NOT_SAVED{67};
inline constexpr blend_message BL_TOO_MANY_SM_EDS{68};
inline constexpr blend_message BL_UNBL_VERTEX{69};
inline constexpr blend_message BL_UNFIN_SHEET{70};
inline constexpr blend_message BL_UNKNOWN_BLEND{71};
inline constexpr blend_message BL_UNKNOWN_CVXTY{72};
inline constexpr blend_message BL_VTX_EDGE_UNBL{73};
inline constexpr blend_message BL_VTX_NOT_IN_LIST{74};
inline constexpr blend_message BL_ATTRIB_BAD_PROC{75};
// The other module has a row of the same ending, at 42. The two convert through different modules,
// so a handler that tests for one does not thereby test for the other.
inline constexpr blend_message BL_INTERNAL_ERR{76};
// Three rows for edge, face and vertex, with no general one before them as the other family has at
// 26. The families also order these groups differently: here TRANS at 77 precedes CHG_PT at 80,
// there CHG_PT at 22 precedes TRANS at 26. No fixed offset therefore turns a row of one family
// into its namesake in the other: the edge rows differ by 50 for TRANS (77 and 27) but by 57 for
// CHG_PT (80 and 23).
inline constexpr blend_message BL_TRANS_COMPLEX_EDGE{77};
inline constexpr blend_message BL_TRANS_COMPLEX_FACE{78};
inline constexpr blend_message BL_TRANS_COMPLEX_VERT{79};
inline constexpr blend_message BL_CHG_PT_COMPLEX_EDGE{80};
inline constexpr blend_message BL_CHG_PT_COMPLEX_FACE{81};
inline constexpr blend_message BL_CHG_PT_COMPLEX_VERT{82};
inline constexpr blend_message BL_BLEND_FACES_INTSECT{83};
inline constexpr blend_message BL_BLEND_NPER_RAD_FCN{84};
inline constexpr blend_message BL_ASSERTION_VIOLATED{85};
inline constexpr blend_message BL_BAD_LOOP{86};
inline constexpr blend_message BL_FLD_INT_BLD_BIG{87};
inline constexpr blend_message BL_DO_M_SH_ED_CP_SG_ERR{88};
inline constexpr blend_message BL_INCOMP_RADII_AT_MERGE_VERTEX{89};
inline constexpr blend_message BL_NULL_BL_EDGE_OR_HOLDLINE{90};
inline constexpr blend_message BL_UNABLE_TO_CREATE_VRAD{91};
inline constexpr blend_message BL_UNABLE_TO_CREATE_CALIBRATION_CURVE{92};
inline constexpr blend_message BL_NON_EDGE_OR_CURVE_HOLDLINE{93};
inline constexpr blend_message BL_NO_SEQUENCES_TO_BLEND{94};
inline constexpr blend_message BL_INCONS_HOLDLINE{95};
inline constexpr blend_message BL_NO_VALID_HOLDLINE{96};
inline constexpr blend_message BL_MULT_HOLDLINE_CURVES{97};
inline constexpr blend_message BL_WRONG_INPUT{98};
inline constexpr blend_message BL_NOT_SAME_OWNER{99};
// The RETRY rows are contiguous, from 100 to 109.
inline constexpr blend_message BL_RETRY_BL_EDGES{100};
inline constexpr blend_message BL_RETRY_BL_ENT_ENT_SUCCESS{101};
inline constexpr blend_message BL_RETRY_DOMITRE_CCI{102};
inline constexpr blend_message BL_RETRY_DOMITRE_OLD_CURSSP{103};
inline constexpr blend_message BL_RETRY_VAR_RAD_1{104};
inline constexpr blend_message BL_RETRY_VAR_RAD{105};
// The digit in these four names is one-based while rows count from zero, so INT1 is row 106 and
// INT4 is row 109.
inline constexpr blend_message BL_RETRY_FIX_BL_INT1{106};
inline constexpr blend_message BL_RETRY_FIX_BL_INT2{107};
inline constexpr blend_message BL_RETRY_FIX_BL_INT3{108};
inline constexpr blend_message BL_RETRY_FIX_BL_INT4{109};
inline constexpr blend_message BL_HOLDLINE_NULL_GEOM{110};
inline constexpr blend_message BL_BLENDED_EDGE_NULL_GEOM{111};
// Highest row of this family. Unlike the other family, this one has no marker rows at its ends, so
// nothing else here needs to move when a row is added after it.
inline constexpr blend_message BL_FEATURE_REMOVED{112};

// Numbering starts again at 0 because rows count within their own module. This row and
// TVX_LAST_ERR_MSG bracket the family: every other TVX row lies strictly between 0 and 46.
inline constexpr tvx_message TVX_FIRST_ERR_MSG{0};
inline constexpr tvx_message TVX_ATTRIB_BAD_PROC{1};
// The five START_PT rows and the five suffixed NO_GEOM rows keep the same order of suffixes, EE,
// EF, FF, VF, VE, so each pair is 7 apart: 2 and 9, up to 6 and 13.
inline constexpr tvx_message TVX_BAD_EE_START_PT{2};
inline constexpr tvx_message TVX_BAD_EF_START_PT{3};
inline constexpr tvx_message TVX_BAD_FF_START_PT{4};
inline constexpr tvx_message TVX_BAD_VF_START_PT{5};
inline constexpr tvx_message TVX_BAD_VE_START_PT{6};
inline constexpr tvx_message TVX_BAD_RAD_FCN{7};
inline constexpr tvx_message TVX_NO_GEOM{8};
inline constexpr tvx_message TVX_NO_GEOM_EE{9};
inline constexpr tvx_message TVX_NO_GEOM_EF{10};
inline constexpr tvx_message TVX_NO_GEOM_FF{11};
inline constexpr tvx_message TVX_NO_GEOM_VF{12};
inline constexpr tvx_message TVX_NO_GEOM_VE{13};
inline constexpr tvx_message TVX_RADIUS_SMALL{14};
inline constexpr tvx_message TVX_RADIUS_BIG{15};
inline constexpr tvx_message TVX_GEOM_NOT_IMPL{16};
// Here VE comes before VF, the reverse of the groups above, so the offset of 7 does not carry over
// to these rows.
inline constexpr tvx_message TVX_GEOM_NOT_IMPL_VE{17};
inline constexpr tvx_message TVX_GEOM_NOT_IMPL_VF{18};
inline constexpr tvx_message TVX_GEOM_NOT_IMPL_VV{19};
inline constexpr tvx_message TVX_GEOM_SELF_MITRE{20};
inline constexpr tvx_message TVX_GEOM_EDGE_STAT{21};
inline constexpr tvx_message TVX_CHG_PT_COMPLEX{22};
inline constexpr tvx_message TVX_CHG_PT_COMPLEX_EDGE{23};
inline constexpr tvx_message TVX_CHG_PT_COMPLEX_FACE{24};
inline constexpr tvx_message TVX_CHG_PT_COMPLEX_VERT{25};
inline constexpr tvx_message TVX_TRANS_COMPLEX{26};
inline constexpr tvx_message TVX_TRANS_COMPLEX_EDGE{27};
inline constexpr tvx_message TVX_TRANS_COMPLEX_FACE{28};
inline constexpr tvx_message TVX_TRANS_COMPLEX_VERT{29};
inline constexpr tvx_message TVX_CVXTY_VIOLATION{30};
inline constexpr tvx_message TVX_INSUFF_GEOM{31};
inline constexpr tvx_message TVX_EXT_FAIL{32};
inline constexpr tvx_message TVX_ENDCAP_FAIL{33};
inline constexpr tvx_message TVX_SIDECAP_FAIL{34};
inline constexpr tvx_message TVX_CAP_COMPLEX{35};
inline constexpr tvx_message TVX_ENDCAP_COMPLEX{36};
inline constexpr tvx_message TVX_SIDECAP_COMPLEX{37};
inline constexpr tvx_message TVX_OFF_SUPPORT{38};
inline constexpr tvx_message TVX_UNSUPP_EDGE{39};
inline constexpr tvx_message TVX_NO_SEGMS{40};
inline constexpr tvx_message TVX_INCONS_SEGMS{41};
inline constexpr tvx_message TVX_INTERNAL_ERR{42};
inline constexpr tvx_message TVX_ENT_WITH_NO_VERTS{43};
inline constexpr tvx_message TVX_HLP_PT_CALC_FAILED{44};
inline constexpr tvx_message TVX_CVX_CALC_FAILED{45};
// Upper end of the bracket. A new row placed before it takes number 46 and pushes this one to 47,
// which keeps it the largest.
inline constexpr tvx_message TVX_LAST_ERR_MSG{46};

}  // namespace qel
